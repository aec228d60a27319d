import { addDays, weekdayOf } from '#shared/dates/date-key.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { RepeatSpec } from '#shared/records/calendar.ts'
import { validCalendarDay } from './days.ts'

/** RFC 5545's weekday codes, Sunday first. */
export const DAYS = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA']

const FREQUENCIES = ['DAILY', 'WEEKLY', 'MONTHLY', 'YEARLY']

/** Checks a repeat that begins on `anchor` and writes its RRULE line. UNTIL depends on the event and is left out. */
export function repeatRule(spec: RepeatSpec, anchor: string): string {
  const known = spec && FREQUENCIES.includes(spec.frequency)
  if (!known || !isBetween(spec.interval, 1, 999) || !validCalendarDay(anchor)) {
    throw refusal('checkTheRepeatIntervalAndStartDate')
  }
  const { frequency, interval, until, count } = spec
  if (until !== undefined && (!validCalendarDay(until) || until < anchor)) {
    throw refusal('setTheRepeatEndDateOnOrAfterThe')
  }
  if (count !== undefined && !isBetween(count, 1, 10_000)) throw refusal('chooseBetween1And10000Occurrences')
  if (until !== undefined && count !== undefined) throw refusal('chooseEitherAnEndDateOrANumberOf')

  const parts = [`FREQ=${frequency}`, `INTERVAL=${interval}`]
  if (frequency === 'WEEKLY') parts.push(weeklyPart(spec, anchor))
  if (frequency === 'MONTHLY') parts.push(monthlyPart(spec, anchor))
  if (count !== undefined) parts.push(`COUNT=${count}`)
  return `RRULE:${parts.join(';')}`
}

export const dayOfMonth = (day: string): number => Number(day.slice(8))

/** `3TU` for the third Tuesday of a month. */
export const nthWeekdayCode = (day: string): string =>
  `${Math.ceil(dayOfMonth(day) / 7)}${DAYS[weekdayOf(day)]}`

export const lastWeekdayCode = (day: string): string => `-1${DAYS[weekdayOf(day)]}`

export const isInLastWeekOfMonth = (day: string): boolean => addDays(day, 7).slice(0, 7) !== day.slice(0, 7)

function weeklyPart(spec: RepeatSpec, anchor: string): string {
  const weekdays = spec.weekdays ?? [weekdayOf(anchor)]
  const valid = Array.isArray(weekdays) && weekdays.length <= 7 && weekdays.every(day => isBetween(day, 0, 6))
  if (!valid || !weekdays.includes(weekdayOf(anchor))) {
    throw refusal('includeTheStartDateSWeekdayInTheRecurrence')
  }
  return `BYDAY=${DAYS.filter((_, day) => weekdays.includes(day)).join(',')}`
}

function monthlyPart({ monthly = 'date' }: RepeatSpec, anchor: string): string {
  switch (monthly) {
    case 'date':
      return `BYMONTHDAY=${dayOfMonth(anchor)}`
    case 'weekday':
      return `BYDAY=${nthWeekdayCode(anchor)}`
    case 'lastWeekday':
      if (!isInLastWeekOfMonth(anchor)) throw refusal('startTheRecurrenceOnTheLastMatchingWeekdayOf')
      return `BYDAY=${lastWeekdayCode(anchor)}`
    default:
      throw refusal('checkTheMonthlyRecurrencePattern')
  }
}

const isBetween = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most
