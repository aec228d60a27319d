import { addDays, clampToMonth, mondayOf, spanDays, twoDigits } from '#shared/dates/date-key.ts'
import { deviceZone, inputInstant } from '#shared/dates/wall-clock.ts'
import type { DayRange } from '#shared/records/item-list.ts'

export type View = 'day' | 'week' | 'month'

export type { DayRange }

export const PIXELS_PER_MINUTE = 1
export const DAY_MINUTES = 1440
export const MINUTE_MS = 60_000
/** The minutes to which gestures snap. Also the minimum height of a block. */
export const QUARTER = 15
/** The length of a new event, and of a task without an end time. */
export const DEFAULT_MINUTES = 30

/** The same day of another month, or that month's last day if it is shorter. */
export function shiftMonth(day: string, delta: number): string {
  const [year, month, date] = day.split('-').map(Number)
  return clampToMonth(year!, month! - 1 + delta, date!)
}

export const weekStart = mondayOf

/** The whole weeks that cover a day's month. */
export function monthRange(day: string): DayRange {
  const firstOfMonth = `${day.slice(0, 7)}-01`
  const lastOfMonth = addDays(shiftMonth(firstOfMonth, 1), -1)
  return { first: weekStart(firstOfMonth), end: addDays(weekStart(lastOfMonth), 7) }
}

export function monthDays(day: string): string[] {
  const { first, end } = monthRange(day)
  return daysFrom(first, spanDays(first, end))
}

export function viewDays(view: View, day: string): string[] {
  if (view === 'month') return monthDays(day)
  return view === 'week' ? daysFrom(weekStart(day), 7) : [day]
}

/** Formats a minute of the day as HH:MM. The end of the day is 24:00. */
export const minuteTime = (minute: number): string =>
  `${twoDigits(Math.floor(minute / 60))}:${twoDigits(minute % 60)}`

/** The minute of the day in a text that ends in HH:MM. */
export const minuteOf = (text: string): number => Number(text.slice(-5, -3)) * 60 + Number(text.slice(-2))

/** The ISO time of a minute counted from a day's 00:00. It may be on another day. */
export function atMinute(day: string, minute: number, zone = deviceZone(), shiftGap = false): string {
  const days = Math.floor(minute / DAY_MINUTES)
  return inputInstant(`${addDays(day, days)}T${minuteTime(minute - days * DAY_MINUTES)}`, zone, shiftGap)
}

export const addMinutes = (instant: string, minutes: number): string =>
  new Date(Date.parse(instant) + minutes * MINUTE_MS).toISOString()

/** By how many minutes, which are pixels, a drag may miss the line that it was aimed at. */
const TOLERANCE = 4

/**
 * The span from the quarter hour where a drag began to the one under the pointer, both included. If the drag began or ended
 * close to a line, that line is the edge.
 */
export function createSpan(anchor: number, position: number): { start: number; end: number } {
  const [top, bottom] = [Math.min(anchor, position) + TOLERANCE, Math.max(anchor, position) - TOLERANCE]
  const first = Math.floor(Math.max(0, top) / QUARTER) * QUARTER
  const start = Math.min(first, DAY_MINUTES - QUARTER)
  const end = Math.min(Math.ceil(bottom / QUARTER) * QUARTER, DAY_MINUTES)
  return { start, end: Math.max(end, start + QUARTER) }
}

const daysFrom = (first: string, count: number) =>
  Array.from({ length: count }, (_, at) => addDays(first, at))
