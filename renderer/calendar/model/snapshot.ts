import { spanDays } from '#shared/dates/date-key.ts'
import type { CalendarEntry, CalendarSource, ScheduleAccount } from '#shared/records/calendar.ts'
import { localDay, validCalendarDay } from '#shared/schedule/days.ts'
import { remembered } from '../../view/window-storage.ts'
import type { DayRange } from '../entries/days.ts'
import { locked } from '../entries/entry.ts'

/** The entries of a month as last shown. Stored, and shown until the month has been read again. */
export interface CalendarSnapshot extends DayRange {
  mode: 'local' | 'server'
  zone: string
  savedAt: number
  accounts: ScheduleAccount[]
  sources: CalendarSource[]
  /** The calendars whose events it includes. Without it, all. */
  calendars?: string[]
  entries: CalendarEntry[]
}

/** The key for the month that includes today. The other key has the last other month shown. */
export const CACHE_KEY = 'orvanel.calendarSnapshot.v1'
const ELSEWHERE_KEY = 'orvanel.calendarElsewhere.v1'
export const MAX_LENGTH = 1_000_000
export const MAX_AGE = 7 * 24 * 60 * 60 * 1000
const MAX_CLOCK_SKEW = 60_000
const MAX_DAYS = 43

/** The stored snapshots, the newest first. Shortened entries are read-only, since a save would shorten them at Google. */
export const readCalendarCache = (): CalendarSnapshot[] =>
  [CACHE_KEY, ELSEWHERE_KEY]
    .flatMap(key => decodeCalendarCache(remembered(key)) ?? [])
    .map(stored => ({
      ...stored,
      entries: stored.entries.map(entry => (isShortened(entry) ? locked(entry) : entry)),
    }))
    .sort((a, b) => b.savedAt - a.savedAt)

/** Reads a stored snapshot; null if it is invalid, incomplete or too old. */
export function decodeCalendarCache(text: string | null): CalendarSnapshot | null {
  if (!text || text.length > MAX_LENGTH) return null
  try {
    const snapshot: CalendarSnapshot = JSON.parse(text)
    if (!isSnapshot(snapshot)) return null
    const { first, end, savedAt, zone, entries } = snapshot
    const age = Date.now() - savedAt
    if (first >= end || spanDays(first, end) > MAX_DAYS || age > MAX_AGE || age < -MAX_CLOCK_SKEW) return null
    // Throws for an unknown time zone.
    for (const timeZone of new Set([zone, ...entries.map(entry => entry.timeZone || zone)])) {
      new Intl.DateTimeFormat('en', { timeZone })
    }
    return entries.every(hasValidTimes) ? snapshot : null
  } catch {
    return null
  }
}

/** Stores a snapshot. If that isn't possible, removes the previous one, which would be outdated. */
export function saveCalendarCache(snapshot: CalendarSnapshot): void {
  const today = localDay(new Date(), snapshot.zone)
  const key = snapshot.first <= today && today < snapshot.end ? CACHE_KEY : ELSEWHERE_KEY
  try {
    const text = storedText(snapshot)
    if (text) localStorage.setItem(key, text)
    else remove(key)
  } catch {
    remove(key)
  }
}

export function clearCalendarCache(): void {
  remove(CACHE_KEY)
  remove(ELSEWHERE_KEY)
}

function remove(key: string): void {
  try {
    localStorage.removeItem(key)
  } catch {
    // Ignored: localStorage that can't be written can't be read either.
  }
}

const SHORT_DESCRIPTION = 300

const isShortened = ({ description, attendeesOmitted }: CalendarEntry): boolean =>
  attendeesOmitted || (description.length === SHORT_DESCRIPTION + 1 && description.endsWith('…'))

/** The snapshot as JSON. If that is too long, without long descriptions and guest lists. */
function storedText(snapshot: CalendarSnapshot): string | null {
  const shortened = (entry: CalendarEntry): CalendarEntry => {
    const { description, attendees } = entry
    const cut = description.length > SHORT_DESCRIPTION
    return {
      ...entry,
      description: cut ? `${description.slice(0, SHORT_DESCRIPTION)}…` : description,
      attendees: attendees.filter(({ self }) => self),
      attendeesOmitted: entry.attendeesOmitted || attendees.some(({ self }) => !self),
    }
  }
  for (const entries of [snapshot.entries, snapshot.entries.map(shortened)]) {
    const text = JSON.stringify({ ...snapshot, entries })
    if (text.length <= MAX_LENGTH) return text
  }
  return null
}

/** Whether an entry's times are valid. The end may equal the start, as Google allows. */
function hasValidTimes({ allDay, start, end, originalStart }: CalendarEntry): boolean {
  if (allDay && !(validCalendarDay(start) && validCalendarDay(end))) return false
  if (originalStart && Number.isNaN(Date.parse(originalStart))) return false
  return Date.parse(start) <= Date.parse(end)
}

type Check = (value: unknown) => boolean

const text: Check = value => typeof value === 'string'
const flag: Check = value => typeof value === 'boolean'
const maybeText: Check = value => value === null || value === undefined || text(value)

function optional(check: Check): Check {
  return value => value === undefined || check(value)
}

function oneOf(...allowed: unknown[]): Check {
  return value => allowed.includes(value)
}

function listOf(check: Check): Check {
  return value => Array.isArray(value) && value.every(check)
}

function record(fields: Record<string, Check>): Check {
  const checks = Object.entries(fields)
  return value =>
    typeof value === 'object' &&
    value !== null &&
    checks.every(([name, check]) => check((value as Record<string, unknown>)[name]))
}

const isAccount = record({
  id: text,
  email: maybeText,
  grantVersion: maybeText,
  primary: flag,
  connected: flag,
  eventsAccess: flag,
})

const isSource = record({
  id: text,
  title: text,
  color: text,
  timeZone: text,
  writable: flag,
  selected: flag,
  primary: optional(flag),
  kind: oneOf('calendar', 'plan', 'ledger'),
  accountId: maybeText,
  providerId: maybeText,
})

const isAttendee = record({
  email: text,
  displayName: maybeText,
  responseStatus: oneOf('needsAction', 'accepted', 'tentative', 'declined'),
  self: optional(flag),
  organizer: optional(flag),
  optional: optional(flag),
})

const isEntry = record({
  id: text,
  calendarId: text,
  etag: text,
  title: text,
  description: text,
  location: text,
  start: text,
  end: text,
  allDay: flag,
  readOnly: flag,
  recurring: flag,
  hasGuests: flag,
  itemId: maybeText,
  workspaceId: maybeText,
  seriesId: maybeText,
  originalStart: maybeText,
  timeZone: maybeText,
  pendingSplit: optional(flag),
  canRespond: optional(flag),
  attendeesOmitted: optional(flag),
  organizer: optional(record({ email: text, displayName: maybeText })),
  attendees: optional(listOf(isAttendee)),
})

const isSnapshot = record({
  mode: oneOf('local', 'server'),
  first: validCalendarDay,
  end: validCalendarDay,
  zone: text,
  savedAt: Number.isFinite,
  accounts: listOf(isAccount),
  sources: listOf(isSource),
  calendars: optional(listOf(text)),
  entries: listOf(isEntry),
})
