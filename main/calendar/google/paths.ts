import { refusal } from '#shared/language/refusal.ts'

export const CALENDAR_LIST_PATH = '/users/me/calendarList'

export const calendarPath = (calendarId: string): string => `/calendars/${segment(calendarId)}`

export const pathFor = (calendarId: string): string => `${calendarPath(calendarId)}/events`

export const eventPath = (calendarId: string, eventId: string): string =>
  `${pathFor(calendarId)}/${segment(eventId)}`

/** Refuses the ids that URL parsing removes from a path: a DELETE of the event ".." would delete its calendar. */
export function checkedId(id: unknown): string {
  if (typeof id !== 'string' || /^\.{0,2}$/.test(id)) throw refusal('theCalendarIdentifierIsInvalid')
  return id
}

const segment = (id: string) => encodeURIComponent(checkedId(id))
