// Checks of the schedule client's arguments. Each throws a message for the user.
import { type RefusalName, refusal, refusalText } from '#shared/language/refusal.ts'
import type { ScheduleSearchInput } from '#shared/records/calendar.ts'
import { isRecord, isText, isUuid } from '#shared/records/reading.ts'
import { validCalendarDay } from '#shared/schedule/days.ts'
import { HttpError } from '../google/http.ts'
import type { EventsQuery } from '../google/types.ts'

export const CONFLICT = refusalText('theEventChangedElsewhereRefreshAndCheck')

/** The event has changed since the caller saw it. The status lets the calendar server answer 412 as well. */
export const conflict = (name?: RefusalName): HttpError =>
  new HttpError(412, name ? refusalText(name) : CONFLICT)

export function checkText(value: unknown, longest: number, { allowEmpty = false } = {}): string {
  if (!isText(value) || value.length > longest || (!allowEmpty && !value.trim())) {
    throw refusal('theCalendarInputIsInvalid')
  }
  return value
}

export function checkIdentifier(value: unknown): string {
  const id = checkText(value, 1024)
  const hasControlCharacter = [...id].some(character => character < ' ' || character === '\x7f')
  if (hasControlCharacter) throw refusal('theCalendarIdentifierIsInvalid')
  return id
}

export const checkEtag = (value: unknown): string => checkText(value, 1024)

export function requestId(value: unknown): string {
  if (!isUuid(value)) throw refusal('theCreationRequestIsInvalid')
  return value
}

const DAY = /^\d{4}-\d\d-\d\d$/
const DATE_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?(Z|[+-]\d\d:\d\d)$/

/** A day unchanged, or a date-time as the instant in UTC, cut to whole seconds. */
export function instant(value: unknown, allDay: boolean): string {
  const text = checkText(value, 64)
  const ms = Date.parse(text)
  if (!(allDay ? DAY : DATE_TIME).test(text) || Number.isNaN(ms) || !validCalendarDay(text.slice(0, 10))) {
    throw refusal('checkTheDateAndTime')
  }
  return allDay ? text : new Date(Math.floor(ms / 1000) * 1000).toISOString()
}

/** Milliseconds from start to end, both checked. */
export function lengthOf(start: unknown, end: unknown, allDay: boolean): number {
  const from = Date.parse(instant(start, allDay))
  return Date.parse(instant(end, allDay)) - from
}

export function searchQuery(input: ScheduleSearchInput) {
  if (!isRecord(input)) throw refusal('theCalendarInputIsInvalid')
  const { query, start, end, pageToken } = input
  const q = checkText(query, 200).trim()
  const [from, to] = [start, end].map(time => (time === undefined ? undefined : instant(time, false)))
  if (from && to && to <= from) throw refusal('setTheEndAfterTheStart')
  if (pageToken !== undefined) checkText(pageToken, 4096)
  return {
    q,
    singleEvents: true,
    orderBy: 'startTime',
    maxResults: 100,
    timeMin: start,
    timeMax: end,
    pageToken,
  } satisfies EventsQuery
}
