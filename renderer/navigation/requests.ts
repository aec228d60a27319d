import type { CalendarStatus } from '#shared/records/calendar.ts'

/** What the session view shows: the clock, the stop prompt, or the recovery prompt after a crash. */
export type SessionMode = 'running' | 'stopping' | 'recover'

/** Which task the calendar is to show, and whose tasks it then lists. */
export interface CalendarFocus {
  id: string
  itemId: string | null
  /** A vesk, `all`, or `none` for tasks without one. */
  where: string
}

/** The picture file that a vesk's board is to open. */
export interface RevealImage {
  workspaceId: string
  id: string
}

/** A request to open the rhythm settings; `key` differs for each request. */
export interface RhythmRequest {
  create: boolean
  key: number
}

/** A request to show a part of the settings' connections; a new object each time. */
export interface ConnectionsRequest {
  part: 'calendar' | 'drafts'
}

/** The calendar connection as the main window knows it. */
export interface CalendarUi {
  status: CalendarStatus | null
  connecting: boolean
  cancelling: boolean
  error: string | null
}
