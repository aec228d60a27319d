import type { Item } from './item.ts'
import type { Timebox } from './timebox.ts'

/** Day keys; `end` is exclusive. */
export interface DayRange {
  first: string
  end: string
}

/** The items of a list that a window keeps. */
export type ItemScope =
  /** Open items of both kinds and those finished today: of one vesk, or of all. */
  | { of: 'vesk'; workspaceId: string }
  | { of: 'current' }
  /** One-off tasks that are open and lack a date or a start time. */
  | { of: 'unscheduled' }
  /** One-off tasks that have a date or a timebox on some days, finished ones included. */
  | ({ of: 'days' } & DayRange)

/** What each list sends of an item: only a board shows whole bodies. */
export interface ListedAs {
  vesk: Item
  current: ItemSummary
  unscheduled: CalendarTask
  days: CalendarTask
}

/** A body, or in its place the lines that a row can show of it: none for a task with a title. */
export type BodyOrLines = Pick<Item, 'body' | 'bodyDoc'> | { firstLines: string[] }

/** An item in a list, which may have come without its body. */
export type ItemSummary = Omit<Item, 'body' | 'bodyDoc'> & BodyOrLines

/** The fields that the calendar shows or changes of a task. */
export const CALENDAR_FIELDS = [
  'id',
  'kind',
  'title',
  'workspaceId',
  'done',
  'dueDate',
  'startTime',
  'endTime',
  'horizon',
  'recur',
  'createdAt',
  'updatedAt',
] as const satisfies (keyof Item)[]

export type CalendarTask = Pick<Item, (typeof CALENDAR_FIELDS)[number]> &
  BodyOrLines & {
    /** The body as plain text with its links. Only search results have it. */
    text?: string
  }

/** The most lines of a note that a row shows, the one that stands in for a missing title included. */
export const ROW_LINES = 7

/** The state of the data at a kept list's last read. A window passes it back unchanged. */
export interface ItemCursor {
  revision: number
  /** The start of the day of the read: on another day, the same rows make another list. */
  midnight: string
}

export interface ListRow<Listed> {
  item: Listed
  /** Only in the calendar's lists, and only when the task has some. */
  timeboxes?: Timebox[]
}

/** The changes since a kept list's last read. */
export interface ItemChanges<Listed> {
  cursor: ItemCursor
  /** The ids to drop from the list before `rows` are added; null to drop all. */
  stale: string[] | null
  rows: ListRow<Listed>[]
}

/** A search among the one-off tasks that have a date or a timebox. */
export interface TaskSearch {
  query: string
  /** Day keys; `end` is exclusive. */
  first?: string
  end?: string
  /** A vesk, `all`, or `none` for tasks without one. */
  where: string
  /** How many pages of results to send, from the first on. */
  pages: number
}

export interface TaskSearchResult {
  /** The state of the data that was searched. A window passes it back to get only what changed. */
  revision: number
  /** The ids to drop from the earlier result before `tasks` are added; null to drop all. */
  stale: string[] | null
  tasks: CalendarTask[]
  timeboxes: Timebox[]
  /** There is another page. */
  more: boolean
}

export type TaskTitle = Pick<Item, 'id' | 'title'>
