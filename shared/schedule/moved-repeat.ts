import { addDays, spanDays } from '#shared/dates/date-key.ts'
import type { RepeatSpec } from '#shared/records/calendar.ts'
import { monthOf, repeatDays, repeatsOn, sameDayInMonth } from './repeat-days.ts'
import { dayOfMonth, isInLastWeekOfMonth } from './repeat-rule.ts'

/** A repeat rule after one of its occurrences was moved to another day. */
export interface MovedRepeat {
  spec: RepeatSpec
  anchor: string
  /**
   * The new day for a day of the former repeat, or for one added or cancelled by hand; null in a month that lacks it.
   */
  dayOf(day: string): string | null
}

/** Moves all occurrences as one was moved. Null if no single rule describes the result. */
export function movedRepeat(spec: RepeatSpec, anchor: string, from: string, to: string): MovedRepeat | null {
  const days = spanDays(from, to)
  const dayOf = (day: string) => addDays(day, days)
  if (days === 0) return { spec, anchor, dayOf }
  if (spec.frequency === 'MONTHLY' || spec.frequency === 'YEARLY') return movedMonths(spec, anchor, from, to)

  const { weekdays, until, interval } = spec
  const moved = { ...spec, ...(until && { until: dayOf(until) }) }
  if (weekdays) {
    // All rules count their weeks from Monday, so the weekdays of a rule that skips weeks have to stay in one week.
    const weeks = new Set(weekdays.map(day => Math.floor((((day + 6) % 7) + days) / 7)))
    if (interval > 1 && weeks.size > 1) return null
    moved.weekdays = weekdays.map(day => (((day + days) % 7) + 7) % 7)
  }
  return { spec: moved, anchor: dayOf(anchor), dayOf }
}

/** The pattern comes from the new day: the Wednesday after a third Tuesday can be the third or the fourth one. */
function movedMonths(spec: RepeatSpec, anchor: string, from: string, to: string): MovedRepeat | null {
  if (!repeatsOn(spec, anchor, from)) return null
  const step = spec.frequency === 'YEARLY' ? 12 * spec.interval : spec.interval
  const former = spec.frequency === 'YEARLY' ? 'date' : spec.monthly
  const monthly = patternAt(to, former, from)
  const months = monthOf(to) - monthOf(from)
  const dayOf = (day: string) =>
    day === sameDayInMonth(former, from, monthOf(day))
      ? sameDayInMonth(monthly, to, monthOf(day) + months)
      : addDays(day, spanDays(from, to))

  let first: string | null = null
  for (let month = monthOf(anchor) + months; !first; month += step) first = sameDayInMonth(monthly, to, month)

  const { until, ...endless } = { ...spec, ...(monthly && { monthly }) }
  const moved: RepeatSpec = endless
  if (until) {
    // Moves the end by as many days, unless that adds or cuts off an occurrence.
    const end = addDays(until, spanDays(from, to))
    const last = repeatDays(spec, anchor, from, addDays(until, 1))
      .flatMap(day => dayOf(day) ?? [])
      .at(-1)
    moved.until = last === repeatDays(endless, first, to, addDays(end, 1)).at(-1) ? end : last
  }
  return repeatsOn(moved, first, to) ? { spec: moved, anchor: first, dayOf } : null
}

function patternAt(day: string, former: RepeatSpec['monthly'], from: string): RepeatSpec['monthly'] {
  const isFifth = (day: string) => dayOfMonth(day) > 28
  if (former === 'lastWeekday' && !isInLastWeekOfMonth(day)) return 'weekday'
  // Few months have a weekday five times, so a fifth one counts as the last.
  return former === 'weekday' && isFifth(day) && !isFifth(from) ? 'lastWeekday' : former
}
