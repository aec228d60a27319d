import { addDays, spanDays } from '#shared/dates/date-key.ts'
import { deviceZone, inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import type { CalendarAttendee, CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import { dayStart } from '#shared/schedule/days.ts'
import { addMinutes, atMinute, DEFAULT_MINUTES, MINUTE_MS } from './days.ts'

/** The times of an entry. Treated as immutable, since computed values are cached by identity. */
export type Timing = Pick<EventInput, 'allDay' | 'start' | 'end'>

/** The key that identifies an entry on the page. */
export const key = ({ calendarId, id }: Pick<CalendarEntry, 'calendarId' | 'id'>): string =>
  `${calendarId}:${id}`

/** Puts `added` in the place of the matching entries, or at the end: the all-day row shows them in this order. */
export function replaceEntries(
  entries: readonly CalendarEntry[],
  isReplaced: (entry: CalendarEntry) => boolean,
  added: readonly CalendarEntry[],
): CalendarEntry[] {
  const first = entries.findIndex(isReplaced)
  const others = entries.filter(entry => !isReplaced(entry))
  return others.toSpliced(first < 0 ? others.length : first, 0, ...added)
}

/** Replaces the entry with that key by the given one, if any. */
export function replaceEntry(
  entries: readonly CalendarEntry[],
  replaced: string,
  entry: CalendarEntry | null,
): CalendarEntry[] {
  return replaceEntries(entries, other => key(other) === replaced, entry ? [entry] : [])
}

/** Default values for entries that are created in the window. */
export const BLANK_ENTRY = {
  etag: '',
  location: '',
  readOnly: false,
  recurring: false,
  hasGuests: false,
  timeboxId: null,
  itemId: null,
  workspaceId: null,
  timeZone: '',
  pendingSplit: false,
  attendees: [],
  attendeesOmitted: false,
  canRespond: false,
} satisfies Partial<CalendarEntry>

/** The entry as read-only, so that it can't be changed or answered. */
export const locked = (entry: CalendarEntry): CalendarEntry =>
  entry.readOnly && !entry.canRespond ? entry : { ...entry, readOnly: true, canRespond: false }

/** The zone of an entry's times. A day has none: a time that it is given is one of the page. */
export const zoneOfEntry = (entry: CalendarEntry | null, pageZone: string): string =>
  (!entry?.allDay && entry?.timeZone) || pageZone

/** The user's answer to an invitation; undefined for the organizer. */
export const ownResponse = (entry: CalendarEntry): CalendarAttendee['responseStatus'] | undefined =>
  entry.attendees?.find(({ self, organizer }) => self && !organizer)?.responseStatus

const instants = new WeakMap<Timing, { start: number; end: number }>()

/** Start and end of a timed entry in epoch milliseconds. Cached, since each day of the grid needs them. */
export function instantsOf(timing: Timing): { start: number; end: number } {
  let known = instants.get(timing)
  if (!known) {
    known = { start: Date.parse(timing.start), end: Date.parse(timing.end) }
    instants.set(timing, known)
  }
  return known
}

const wallClocks = new WeakMap<Timing, { zone: string; start: string; end: string }>()

/** Start and end of a timed entry as wall-clock texts. Cached, since the zone database is slow. */
export function wallClockOf(timing: Timing, zone: string): { start: string; end: string } {
  let known = wallClocks.get(timing)
  if (known?.zone !== zone) {
    known = { zone, start: localInput(timing.start, zone), end: localInput(timing.end, zone) }
    wallClocks.set(timing, known)
  }
  return known
}

export const startDay = (timing: Timing, zone: string): string =>
  timing.allDay ? timing.start : wallClockOf(timing, zone).start.slice(0, 10)

const dayStarts = new Map<string, number>()

/** The start of a day in epoch milliseconds. Cached, since each frame of a gesture needs the same few days. */
export function dayStartMs(day: string, zone: string): number {
  const id = `${day} ${zone}`
  if (!dayStarts.has(id)) dayStarts.set(id, Date.parse(dayStart(day, zone)))
  return dayStarts.get(id)!
}

/** Whether an event overlaps the time from `from` to `to`. One without a length overlaps if it starts in it. */
export const overlaps = ({ start, end }: { start: number; end: number }, from: number, to: number): boolean =>
  start < to && (end > from || start >= from)

/** The entries that overlap the days from `first` up to `end`, in the given order. */
export function rangeEntries<Entry extends Timing>(
  entries: readonly Entry[],
  first: string,
  end: string,
  zone = deviceZone(),
): Entry[] {
  const [from, to] = [dayStartMs(first, zone), dayStartMs(end, zone)]
  return entries.filter(entry =>
    entry.allDay ? entry.start < end && entry.end > first : overlaps(instantsOf(entry), from, to),
  )
}

/** Moves an entry to another day or minute, and keeps its length. Without `minute`, it keeps its time of day. */
export function moveEntry(
  entry: CalendarEntry,
  day: string,
  minute: number | null = null,
  zone = deviceZone(),
  allDay = minute === null && entry.allDay,
): CalendarEntry {
  if (allDay) {
    const days = entry.allDay ? spanDays(entry.start, entry.end) : 1
    return { ...entry, allDay, start: day, end: addDays(day, days) }
  }
  const start = minute === null ? sameTimeOn(entry, day, zone) : atMinute(day, minute, zone)
  const times = instantsOf(entry)
  const minutes = entry.allDay ? DEFAULT_MINUTES : (times.end - times.start) / MINUTE_MS
  return { ...entry, allDay, start, end: addMinutes(start, minutes) }
}

function sameTimeOn(entry: CalendarEntry, day: string, zone: string): string {
  const shown = localInput(entry.start, zone)
  return shown.startsWith(day) ? entry.start : inputInstant(day + shown.slice(10), zone)
}
