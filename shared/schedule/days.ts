import { addDays, twoDigits } from '#shared/dates/date-key.ts'
import { deviceZone, inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import type { EventInput } from '#shared/records/calendar.ts'

export const DAY_MS = 86_400_000

/** The fields that say when an `EventInput` or a `CalendarEntry` begins. */
export interface EventStart {
  start: string
  allDay: boolean
}

/** The instant of a day's midnight in UTC. */
export const isoDay = (day: string): Date => new Date(`${day}T00:00:00Z`)

/** Whether a value is a day that exists, written YYYY-MM-DD. */
export function validCalendarDay(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(value)) return false
  const midnight = isoDay(value)
  return !Number.isNaN(midnight.getTime()) && midnight.toISOString().startsWith(value)
}

/** The day on which an instant falls in the zone. */
export const localDay = (instant: string | Date, zone = deviceZone()): string =>
  localInput(instant, zone).slice(0, 10)

/** The instant at which a day begins in the zone: later than 00:00 where a clock change skips midnight. */
export function dayStart(day: string, zone = deviceZone()): string {
  for (let hour = 0; hour < 24; hour++) {
    try {
      return inputInstant(`${day}T${twoDigits(hour)}:00`, zone)
    } catch {
      // The zone skipped this hour.
    }
  }
  return inputInstant(`${addDays(day, 1)}T00:00`, zone)
}

/** The day from which an event's repeat rule counts. */
export const repeatDay = ({ start, allDay }: EventStart, zone: string): string =>
  allDay ? start : localDay(start, zone)

export function sameTiming(
  a: Pick<EventInput, 'allDay' | 'start' | 'end'>,
  b: Pick<EventInput, 'allDay' | 'start' | 'end'>,
): boolean {
  const same = (field: 'start' | 'end') => Date.parse(a[field]) === Date.parse(b[field])
  return a.allDay === b.allDay && same('start') && same('end')
}
