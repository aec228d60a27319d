import { addDays, dateKey, mondayOf } from '#shared/dates/date-key.ts'
import { horizonKey } from '#shared/dates/horizon.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { type Tag, tagGroups } from '#shared/records/tag.ts'
import { shareTag } from '#shared/records/tag-ids.ts'
import { statusOf, type TaskState } from '#shared/records/task-state.ts'
import type { NoteViewConfig } from './note-view.ts'
import type { TaskViewConfig } from './task-view.ts'

/** The tasks that a view shows, in the given order. A list inside a vesk passes that vesk as `where`. */
export function taskShown(
  items: readonly ItemSummary[],
  view: TaskViewConfig,
  now = new Date(),
  where = view.where,
  states: readonly TaskState[] = [],
  tags: readonly Tag[] = [],
): ItemSummary[] {
  const tests = [
    tagTest(view.tag, tags),
    ...(view.layout === 'board' ? [] : [rangeTest(view.range, now)]),
    (item: ItemSummary) => inTaskStatus(item, view.status, states),
  ]
  return items.filter(
    item =>
      item.kind === 'task' &&
      inWhere(item, where) &&
      inPriority(item, view.priority) &&
      tests.every(test => test(item)),
  )
}

/** The notes that a view shows, in the given order. */
export function noteShown(
  items: readonly ItemSummary[],
  view: NoteViewConfig,
  where = view.where,
  tags: readonly Tag[] = [],
): ItemSummary[] {
  const tagged = tagTest(view.tag, tags)
  return items.filter(item => item.kind === 'note' && inWhere(item, where) && tagged(item))
}

export const inWhere = (item: Pick<ItemSummary, 'workspaceId'>, where: string): boolean =>
  where === 'all' || item.workspaceId === (where === 'none' ? null : where)

export const inRange = (item: ItemSummary, range: TaskViewConfig['range'], now = new Date()): boolean =>
  rangeTest(range, now)(item)

/** Tasks done today match today and this week, whatever their due date. Tasks done earlier match neither. */
function rangeTest(range: TaskViewConfig['range'], now: Date): (item: ItemSummary) => boolean {
  if (range === 'all') return () => true
  const today = dateKey(now)
  const lastDay = range === 'today' ? today : addDays(mondayOf(today), 6)
  const week = range === 'week' ? horizonKey('week', today) : null
  return ({ done, completedAt, dueDate, horizon }) => {
    if (done && completedAt) return dateKey(new Date(completedAt)) === today
    return (dueDate !== null && dueDate <= lastDay) || (week !== null && horizon === week)
  }
}

export function inTaskStatus(
  item: ItemSummary,
  status: TaskViewConfig['status'] = 'all',
  states: readonly TaskState[] = [],
): boolean {
  if (status === 'all') return true
  if (status === 'open') return !item.done
  return statusOf(item, states) === (status === 'waiting' ? 'in_progress' : status)
}

export const inPriority = (
  item: Pick<ItemSummary, 'priority'>,
  priority: TaskViewConfig['priority'] | 'all' = 'all',
): boolean => priority === 'all' || (item.priority ?? 'none') === priority

export const inTag = (
  item: Pick<ItemSummary, 'tagIds'>,
  key: string | undefined,
  tags: readonly Tag[] = [],
): boolean => tagTest(key, tags)(item)

function tagTest(
  key: string | undefined,
  tags: readonly Tag[],
): (item: Pick<ItemSummary, 'tagIds'>) => boolean {
  if (!key) return () => true
  const ids = tagGroups(tags).find(group => group.key === key)?.ids ?? []
  return item => shareTag(item.tagIds, ids)
}

export type ReleasedFilter = 'vesk' | 'date' | 'status' | 'priority' | 'tag'

/** Clears the filters that hide a task, and returns their names. */
export function revealTask(
  view: TaskViewConfig,
  item: ItemSummary,
  now = new Date(),
  states: readonly TaskState[] = [],
  tags: readonly Tag[] = [],
): { view: TaskViewConfig; released: ReleasedFilter[] } {
  const filters: [ReleasedFilter, passes: boolean, without: Partial<TaskViewConfig>][] = [
    ['vesk', inWhere(item, view.where), { where: 'all' }],
    ['date', view.layout === 'board' || inRange(item, view.range, now), { range: 'all' }],
    ['status', inTaskStatus(item, view.status, states), { status: 'all' }],
    ['priority', inPriority(item, view.priority), { priority: undefined }],
    ['tag', inTag(item, view.tag, tags), { tag: undefined }],
  ]
  const hiding = filters.filter(([, passes]) => !passes)
  return {
    view: Object.assign({ ...view }, ...hiding.map(([, , without]) => without)),
    released: hiding.map(([name]) => name),
  }
}
