import { type MessageKey, t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import type { HideableField } from '#shared/records/task-state.ts'

/** The properties that are folded while empty, in order. `field` is the vesk setting that hides them. */
const ROWS = {
  priority: { field: 'priority', label: 'common.priority' },
  section: { field: 'section', label: 'itemDetail.section' },
  deadline: { field: 'deadline', label: 'itemDetail.deadline' },
  horizon: { field: 'schedule', label: 'common.horizon' },
  date: { field: 'schedule', label: 'itemDetail.date' },
  time: { field: 'schedule', label: 'common.time' },
  repeat: { field: 'recur', label: 'common.repeat' },
} as const satisfies Record<string, { field: HideableField; label: MessageKey }>

export type PropertyRow = keyof typeof ROWS

/** The properties of a task that have a value. */
export function filledRows(item: Item, recurText: string): PropertyRow[] {
  const filled: Record<PropertyRow, unknown> = {
    priority: item.priority,
    section: item.sectionId,
    deadline: item.deadlineDate,
    horizon: item.horizon,
    date: item.dueDate,
    time: item.startTime ?? item.endTime,
    repeat: item.recur ?? recurText.trim(),
  }
  return rows.filter(row => filled[row])
}

interface Folding {
  item: Item
  /** The fields hidden by the vesk. */
  hidden: ReadonlySet<HideableField>
  /** The user has chosen to show hidden fields. */
  showHidden: boolean
  /** The user has chosen to show empty properties. */
  showAll: boolean
  /** The properties that had a value since the item was opened. They stay visible when it is removed. */
  filledHere: ReadonlySet<PropertyRow>
}

/** The visible properties, and the names of the folded ones. */
export function foldRows({ item, hidden, showHidden, showAll, filledHere }: Folding) {
  const applies = (row: PropertyRow) =>
    row === 'section' ? item.workspaceId !== null : row !== 'deadline' || item.recur === null
  const hides = (row: PropertyRow) => hidden.has(ROWS[row].field)
  return {
    shown: new Set(
      rows.filter(row => applies(row) && (showHidden || !hides(row)) && (showAll || filledHere.has(row))),
    ),
    folded: rows
      .filter(row => applies(row) && !hides(row) && !filledHere.has(row))
      .map(row => t(ROWS[row].label)),
  }
}

/** Whether a hidden field has a value, so that the user is told. */
export function hidesValues(
  item: Item,
  hidden: ReadonlySet<HideableField>,
  recurText: string,
  timeboxes: number,
): boolean {
  return (
    filledRows(item, recurText).some(row => hidden.has(ROWS[row].field)) ||
    (hidden.has('schedule') && timeboxes > 0)
  )
}

const rows = Object.keys(ROWS) as PropertyRow[]
