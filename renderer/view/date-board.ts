import { addDays, dateKey, mondayOf } from '#shared/dates/date-key.ts'
import { horizonEnd, horizonKey, horizonRung } from '#shared/dates/horizon.ts'
import { t } from '#shared/language/translate.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { byText, whenKey } from './order.ts'
import type { TaskViewConfig } from './task-view.ts'

/** The columns of the date board, left to right. */
export const COLUMN_ORDER = ['someday', 'today', 'week', 'month', 'year'] as const

export type ColumnId = (typeof COLUMN_ORDER)[number]

export interface BoardColumn {
  id: ColumnId
  label: string
  items: ItemSummary[]
}

/** All columns with their tasks, including empty ones. */
export function boardColumns(items: readonly ItemSummary[], now = new Date()): BoardColumn[] {
  const columnOf = columnsAt(now)
  const found = Map.groupBy([...items].sort(byWhen), columnOf)
  return COLUMN_ORDER.map(id => ({ id, label: t(labels[id]), items: found.get(id) ?? [] }))
}

const labels = {
  someday: 'format.someday',
  today: 'common.today',
  week: 'common.thisWeek',
  month: 'format.thisMonth',
  year: 'format.thisYear',
} as const

export type Scheduled = Pick<ItemSummary, 'dueDate' | 'horizon'>

export const columnOf = (item: Scheduled, now = new Date()): ColumnId => columnsAt(now)(item)

function columnsAt(now: Date): (item: Scheduled) => ColumnId {
  const today = dateKey(now)
  const weekEnd = addDays(mondayOf(today), 6)
  const monthEnd = horizonEnd(horizonKey('month', today))
  return ({ dueDate, horizon }) => {
    if (horizon) return horizonRung(horizon) ?? 'someday'
    if (!dueDate) return 'someday'
    if (dueDate <= today) return 'today'
    if (dueDate <= weekEnd) return 'week'
    return dueDate <= monthEnd ? 'month' : 'year'
  }
}

/** Open tasks before done ones, then unscheduled tasks first, then by date. */
export const byWhen = (a: ItemSummary, b: ItemSummary): number =>
  Number(a.done) - Number(b.done) || byText(whenKey(a), whenKey(b)) || byText(a.createdAt, b.createdAt)

/** The schedule that a task gets when it is moved to a column. */
export function columnDefaults(id: ColumnId, now = new Date()): Scheduled {
  const today = dateKey(now)
  if (id === 'someday') return { dueDate: null, horizon: null }
  return id === 'today'
    ? { dueDate: today, horizon: null }
    : { dueDate: null, horizon: horizonKey(id, today) }
}

/** The schedule of a task added to a list that shows only today or this week. */
export const rangeDefaults = (range: TaskViewConfig['range'], now = new Date()): Scheduled =>
  columnDefaults(range === 'all' ? 'someday' : range, now)
