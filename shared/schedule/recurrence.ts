// Converts a repeat to the recurrence lines of a Google event, and back.
import { addDays } from '#shared/dates/date-key.ts'
import { inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import type { RepeatSpec } from '#shared/records/calendar.ts'
import { dayStart, type EventStart, localDay, repeatDay } from './days.ts'
import { DAYS, dayOfMonth, lastWeekdayCode, nthWeekdayCode, repeatRule } from './repeat-rule.ts'

/** No lines for null: the event stops repeating. */
export function toRecurrence(repeat: RepeatSpec | null, event: EventStart, zone: string): string[] {
  if (repeat === null) return []
  const rule = repeatRule(repeat, repeatDay(event, zone))
  return [repeat.until === undefined ? rule : `${rule};UNTIL=${untilValue(repeat.until, event.allDay, zone)}`]
}

/**
 * Whether a rule has other days if its weeks begin on Monday, as ours do, and not on `weekStart`. That needs a
 * rule that skips weeks and has weekdays on both sides of `weekStart`.
 */
export function dependsOnWeekStart({ frequency, interval, weekdays = [] }: RepeatSpec, weekStart: string) {
  const fromMonday = (day: number) => (day + 6) % 7
  const isBefore = (day: number) => fromMonday(day) < fromMonday(DAYS.indexOf(weekStart))
  return frequency === 'WEEKLY' && interval > 1 && new Set(weekdays.map(isBefore)).size > 1
}

/** Null for a rule that a `RepeatSpec` can't express. EXDATE and RDATE lines are ignored. */
export function fromRecurrence(lines: string[], event: EventStart, zone: string): RepeatSpec | null {
  try {
    const [rule, ...more] = lines.filter(isRule)
    const parts = rule && more.length === 0 ? ruleParts(rule) : null
    const repeat = parts && repeatOf(parts, event, zone)
    if (repeat) repeatRule(repeat, repeatDay(event, zone))
    return repeat
  } catch {
    return null
  }
}

export const isRule = (line: string): boolean => line.startsWith('RRULE:')

/** The `KEY=value` parts of an RRULE line. */
export const partsOf = (rule: string): string[] => rule.slice('RRULE:'.length).split(';')

/** The UNTIL value with which a series includes all of `lastDay`. */
export const untilValue = (lastDay: string, allDay: boolean, zone: string): string =>
  allDay ? basicDay(lastDay) : untilBefore(dayStart(addDays(lastDay, 1), zone), false)

/** The UNTIL value with which a series ends just before a day or an instant. */
export function untilBefore(cut: string, allDay: boolean): string {
  return allDay ? basicDay(addDays(cut, -1)) : `${basicTime(new Date(Date.parse(cut) - 1000))}Z`
}

/** The last day on which an UNTIL value lets the event occur; null for a value in local time. */
export function untilDay(value: string, event: EventStart, zone: string): string | null {
  const until = readBasicDate(value)
  if (!until?.time) return until?.day ?? null
  if (!until.utc) return null
  const instant = `${until.day}T${until.time}Z`
  const day = localDay(instant, zone)
  if (event.allDay) return day
  const minute = inputInstant(`${day}T${localInput(event.start, zone).slice(11)}`, zone)
  const begins = Date.parse(minute) + new Date(event.start).getUTCSeconds() * 1000
  return begins > Date.parse(instant) ? addDays(day, -1) : day
}

/** RFC 5545's YYYYMMDD or YYYYMMDDTHHMMSS, with or without Z, as YYYY-MM-DD and HH:MM:SS. */
export function readBasicDate(value: string): { day: string; time?: string; utc: boolean } | null {
  const match = /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d)(Z)?)?$/.exec(value)
  if (!match) return null
  const time = match[4] && match.slice(4, 7).join(':')
  return { day: match.slice(1, 4).join('-'), time, utc: match[7] === 'Z' }
}

export const basicDay = (day: string): string => day.replaceAll('-', '')

/** What a clock in UTC shows, as YYYYMMDDTHHMMSS. */
export const basicTime = (at: Date): string => at.toISOString().slice(0, 19).replace(/[-:]/g, '')

const KEYS = ['FREQ', 'INTERVAL', 'BYDAY', 'BYMONTHDAY', 'BYMONTH', 'WKST', 'COUNT', 'UNTIL'] as const
type RuleParts = Partial<Record<(typeof KEYS)[number], string>>

function ruleParts(rule: string): RuleParts | null {
  const parts: RuleParts = {}
  for (const part of partsOf(rule)) {
    const [name, value, ...rest] = part.split('=')
    const key = KEYS.find(key => key === name)
    if (!key || key in parts || !value || rest.length > 0) return null
    parts[key] = value
  }
  return parts
}

/** The result is not checked yet: `repeatRule` does that. */
function repeatOf(parts: RuleParts, event: EventStart, zone: string): RepeatSpec | null {
  const { INTERVAL = '1', BYDAY, BYMONTHDAY, BYMONTH, WKST = 'MO', COUNT, UNTIL } = parts
  const anchor = repeatDay(event, zone)
  // A day of the month without a month means every month of the year.
  const monthlyAfterAll = parts.FREQ === 'YEARLY' && BYMONTHDAY && !BYMONTH
  if (monthlyAfterAll && INTERVAL !== '1') return null
  const FREQ = monthlyAfterAll ? 'MONTHLY' : parts.FREQ
  if (BYMONTH && (FREQ !== 'YEARLY' || Number(BYMONTH) !== Number(anchor.slice(5, 7)))) return null
  const hasMonthDay = FREQ === 'MONTHLY' || FREQ === 'YEARLY'
  if (BYMONTHDAY && (!hasMonthDay || BYDAY || Number(BYMONTHDAY) !== dayOfMonth(anchor))) return null

  const repeat: RepeatSpec = { frequency: FREQ as RepeatSpec['frequency'], interval: Number(INTERVAL) }
  if (COUNT) repeat.count = Number(COUNT)
  if (UNTIL) {
    const until = untilDay(UNTIL, event, zone)
    if (!until) return null
    repeat.until = until
  }

  if (!BYDAY) return repeat
  if (FREQ === 'WEEKLY') {
    repeat.weekdays = BYDAY.split(',').map(code => DAYS.indexOf(code))
    return dependsOnWeekStart(repeat, WKST) ? null : repeat
  }
  if (FREQ === 'MONTHLY' && BYDAY === lastWeekdayCode(anchor)) return { ...repeat, monthly: 'lastWeekday' }
  if (FREQ === 'MONTHLY' && BYDAY === nthWeekdayCode(anchor)) return { ...repeat, monthly: 'weekday' }
  return null
}
