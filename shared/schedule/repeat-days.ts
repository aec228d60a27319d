import { addDays, mondayOf, spanDays, twoDigits, weekdayOf } from '#shared/dates/date-key.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { RepeatSpec } from '#shared/records/calendar.ts'
import { dayOfMonth, repeatRule } from './repeat-rule.ts'

const MOST_DAYS = 50_000

/** The days of a repeat from `first` to before `end`. They are dates, not instants, so no clock change moves them. */
export function repeatDays(spec: RepeatSpec, anchor: string, first: string, end: string): string[] {
  repeatRule(spec, anchor)
  const days: string[] = []
  for (const day of daysNear(spec, anchor, first)) {
    if (day >= end) break
    if (day >= first) days.push(day)
    if (days.length > MOST_DAYS) throw refusal('theRecurrenceRangeIsTooLarge')
  }
  return days
}

export const repeatsOn = (spec: RepeatSpec, anchor: string, day: string): boolean =>
  repeatDays(spec, anchor, day, addDays(day, 1)).length > 0

/** Months are counted from the year 0. */
export const monthOf = (day: string): number => Number(day.slice(0, 4)) * 12 + Number(day.slice(5, 7)) - 1

/** The day in another month on which a monthly rule falls that also falls on `like`; null where that month has none. */
export function sameDayInMonth(monthly: RepeatSpec['monthly'], like: string, month: number): string | null {
  const first = firstOfMonth(month)
  const length = spanDays(first, firstOfMonth(month + 1))
  const firstMatch = (weekdayOf(like) - weekdayOf(first) + 7) % 7
  let days = dayOfMonth(like) - 1
  if (monthly === 'weekday') days = firstMatch + 7 * Math.floor(days / 7)
  if (monthly === 'lastWeekday') days = firstMatch + 7 * Math.floor((length - 1 - firstMatch) / 7)
  return days < length ? addDays(first, days) : null
}

/** All days in order. Without a count, it starts near `first` to save time. */
function* daysNear(spec: RepeatSpec, anchor: string, first: string): Generator<string> {
  const { interval, until = '9999-12-31', count = Number.POSITIVE_INFINITY } = spec
  const passed = spec.count === undefined && first > anchor ? periodsBetween(spec, anchor, first) : 0
  let found = 0
  for (let period = passed - (passed % interval); ; period += interval) {
    for (const day of daysOfPeriod(spec, anchor, period)) {
      // Days are compared as text, which works up to the year 9999.
      if (found === count || day.length > anchor.length || day > until) return
      if (day < anchor) continue
      found++
      yield day
    }
  }
}

function periodsBetween({ frequency }: RepeatSpec, from: string, to: string): number {
  if (frequency === 'DAILY') return spanDays(from, to)
  if (frequency === 'WEEKLY') return spanDays(mondayOf(from), mondayOf(to)) / 7
  const months = monthOf(to) - monthOf(from)
  return frequency === 'MONTHLY' ? months : Math.floor(months / 12)
}

/** The days in the day, week, month or year that is `period` of them after the anchor's. */
function daysOfPeriod(spec: RepeatSpec, anchor: string, period: number): string[] {
  const { frequency, weekdays = [weekdayOf(anchor)], monthly } = spec
  if (frequency === 'DAILY') return [addDays(anchor, period)]
  if (frequency === 'WEEKLY') {
    const monday = addDays(mondayOf(anchor), 7 * period)
    return [1, 2, 3, 4, 5, 6, 0].flatMap((weekday, at) =>
      weekdays.includes(weekday) ? addDays(monday, at) : [],
    )
  }
  const [pattern, months] = frequency === 'MONTHLY' ? [monthly, period] : ['date' as const, 12 * period]
  return [sameDayInMonth(pattern, anchor, monthOf(anchor) + months) ?? []].flat()
}

const firstOfMonth = (month: number): string =>
  `${String(Math.floor(month / 12)).padStart(4, '0')}-${twoDigits((month % 12) + 1)}-01`
