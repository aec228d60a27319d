import { addDays, weekdayOf } from '#shared/dates/date-key.ts'
import { refusal } from '#shared/language/refusal.ts'

const BYDAY = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA']
const KNOWN_PARTS = ['FREQ', 'INTERVAL', 'BYDAY', 'WKST']

export const toWeeklyRRule = (weekdays: number[]): string =>
  `RRULE:FREQ=WEEKLY;BYDAY=${weekdays.map(day => BYDAY[day]).join(',')}`

/** The weekdays of a series that repeats every week without end; null for any other. */
export function parseWeeklyRRule(recurrence: string[] | null | undefined): number[] | null {
  const [rule, ...others] = (recurrence ?? []).filter(isRRule)
  if (!rule || others.length > 0) return null
  const parts: Record<string, string | undefined> = Object.fromEntries(
    rule
      .slice('RRULE:'.length)
      .split(';')
      .map(part => part.split('=')),
  )
  if (Object.keys(parts).some(name => !KNOWN_PARTS.includes(name))) return null
  if (parts.FREQ !== 'WEEKLY' || (parts.INTERVAL ?? '1') !== '1' || !parts.BYDAY) return null
  const weekdays = parts.BYDAY.split(',').map(code => BYDAY.indexOf(code))
  return weekdays.includes(-1) ? null : weekdays.sort((a, b) => a - b)
}

export const isRRule = (line: string): boolean => line.startsWith('RRULE:')

/** The first date on or after `date` that is one of the weekdays. */
export function firstDate(date: string, weekdays: number[]): string {
  const week = Array.from({ length: 7 }, (_, days) => addDays(date, days))
  const first = week.find(day => weekdays.includes(weekdayOf(day)))
  if (!first) throw refusal('chooseAtLeastOneWeekday')
  return first
}
