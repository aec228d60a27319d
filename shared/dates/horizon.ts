import { addDays, clampToMonth, mondayOf, spanDays, twoDigits } from './date-key.ts'

/** The kinds of horizon: an ISO week such as `2026-W36`, a month such as `2026-09`, or a year. */
export type Rung = 'week' | 'month' | 'year'

/** The kind of horizon that a text names, or null when it names none. */
export function horizonRung(key: string): Rung | null {
  if (/^\d{4}-W(0[1-9]|[1-4]\d|5[0-3])$/.test(key)) return 'week'
  if (/^\d{4}-(0[1-9]|1[0-2])$/.test(key)) return 'month'
  return /^\d{4}$/.test(key) ? 'year' : null
}

/** The week, month or year that contains a day. */
export function horizonKey(rung: Rung, day: string): string {
  if (rung === 'week') return weekKey(day)
  return day.slice(0, rung === 'month' ? 7 : 4)
}

/** A week belongs to the year of its Thursday. */
export function weekKey(day: string): string {
  const monday = mondayOf(day)
  const year = Number(addDays(monday, 3).slice(0, 4))
  return `${year}-W${twoDigits(spanDays(firstMonday(year), monday) / 7 + 1)}`
}

/** The Monday of a year's first ISO week, the one that holds 4 January. */
export const firstMonday = (year: number): string => mondayOf(`${year}-01-04`)

export function horizonStart(key: string): string {
  const [year, week, month] = split(key)
  if (week) return addDays(firstMonday(year), (week - 1) * 7)
  return month ? `${key}-01` : `${key}-01-01`
}

export function horizonEnd(key: string): string {
  const [year, week, month] = split(key)
  if (week) return addDays(horizonStart(key), 6)
  return month ? clampToMonth(year, month - 1, 31) : `${key}-12-31`
}

/** The horizon so many weeks, months or years later. */
export function stepHorizon(key: string, steps: number): string {
  const [year, week, month] = split(key)
  if (week) return weekKey(addDays(horizonStart(key), 7 * steps))
  return month ? clampToMonth(year, month - 1 + steps, 1).slice(0, 7) : String(year + steps)
}

function split(key: string): [year: number, week: number, month: number] {
  const [year, rest = ''] = key.split('-')
  return rest.startsWith('W') ? [Number(year), Number(rest.slice(1)), 0] : [Number(year), 0, Number(rest)]
}
