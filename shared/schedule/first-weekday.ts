import { addDays, spanDays, weekdayOf } from '#shared/dates/date-key.ts'
import { inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import type { EventInput } from '#shared/records/calendar.ts'
import { repeatDay } from './days.ts'

/**
 * A series that begins on none of its new rule's weekdays, moved to one of them: it has to begin on its first day. It stays
 * in its week, so that it keeps its first event, and the weeks that it skips.
 */
export function onFirstWeekday(event: EventInput, zone: string): EventInput {
  const { repeat, allDay, start, end } = event
  if (repeat?.frequency !== 'WEEKLY' || !repeat.weekdays?.length) return event
  const day = repeatDay(event, zone)
  const choices = repeat.weekdays.map(weekday => (weekday - weekdayOf(day) + 7) % 7)
  const next = Math.min(...choices)
  // Weekdays that don't exist are refused later.
  if (!(next > 0)) return event
  const isNextWeek = next > (7 - weekdayOf(day)) % 7
  const first = addDays(day, isNextWeek ? Math.max(...choices) - 7 : next)
  if (allDay) return { ...event, start: first, end: addDays(first, spanDays(start, end)) }
  const moved = inputInstant(first + localInput(start, zone).slice(10), zone, true)
  const length = Date.parse(end) - Date.parse(start)
  return { ...event, start: moved, end: new Date(Date.parse(moved) + length).toISOString() }
}
