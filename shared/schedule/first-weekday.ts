import { addDays, spanDays, weekdayOf } from '#shared/dates/date-key.ts'
import { inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import type { EventInput } from '#shared/records/calendar.ts'
import { repeatDay } from './days.ts'

/** An event that begins on none of its rule's weekdays, moved to the next one: a series has to begin on its first day. */
export function onFirstWeekday<Event extends Pick<EventInput, 'allDay' | 'start' | 'end' | 'repeat'>>(
  event: Event,
  zone: string,
): Event {
  const { repeat, allDay, start, end } = event
  if (repeat?.frequency !== 'WEEKLY' || !repeat.weekdays?.length) return event
  const day = repeatDay(event, zone)
  const days = Math.min(...repeat.weekdays.map(weekday => (weekday - weekdayOf(day) + 7) % 7))
  // Weekdays that don't exist are refused later.
  if (!(days > 0)) return event
  const first = addDays(day, days)
  if (allDay) return { ...event, start: first, end: addDays(first, spanDays(start, end)) }
  const moved = inputInstant(first + localInput(start, zone).slice(10), zone, true)
  const length = Date.parse(end) - Date.parse(start)
  return { ...event, start: moved, end: new Date(Date.parse(moved) + length).toISOString() }
}
