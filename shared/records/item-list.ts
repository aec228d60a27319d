import type { Item } from './item.ts'
import type { Timebox } from './timebox.ts'

/** Day keys; `end` is exclusive. */
export interface DayRange {
  first: string
  end: string
}

/** The items of a list that a window keeps. */
export type ItemScope =
  /** Open items of both kinds and those finished today: of all vesks, or of one. */
  | { of: 'current'; workspaceId?: string }
  /** One-off tasks that are open and lack a date or a start time. */
  | { of: 'unscheduled' }
  | CalendarScope

/** One-off tasks that have a date or a timebox, finished ones included: on some days, or containing some words. */
export type CalendarScope = ({ of: 'days' } & DayRange) | { of: 'search'; query: string }

/** The state of the data at a kept list's last read. A window passes it back unchanged. */
export interface ItemCursor {
  revision: number
  /** The start of the day of the read: on another day, the same rows make another list. */
  midnight: string
}

export interface ListedItem {
  item: Item
  /** Only in the calendar's scopes, and only when it has some. */
  timeboxes?: Timebox[]
}

/** The changes since a kept list's last read. */
export interface ItemChanges {
  cursor: ItemCursor
  /** The ids to drop from the list before `rows` are added; null to drop all. */
  stale: string[] | null
  rows: ListedItem[]
}

export type TaskTitle = Pick<Item, 'id' | 'title'>
