/**
 * Calendar days as text. A date key such as `2026-09-09` is a day in the device's time zone, and keys sort in
 * calendar order. Days are counted without times, so no clock change moves a date.
 */
export const dateKey = (at: Date): string => format(at.getFullYear(), at.getMonth() + 1, at.getDate())

/** Local midnight of the day. */
export function toDate(key: string): Date {
  const [year, month, day] = parts(key)
  return new Date(year, month - 1, day)
}

export function addDays(key: string, days: number): string {
  const [year, month, day] = parts(key)
  return keyOfDay(Date.UTC(year, month - 1, day + days))
}

export const spanDays = (from: string, to: string): number => (utc(to) - utc(from)) / DAY

/** 0 for Sunday to 6 for Saturday. */
export const weekdayOf = (key: string): number => new Date(utc(key)).getUTCDay()

export const mondayOf = (key: string): string => addDays(key, -((weekdayOf(key) + 6) % 7))

/** That day of a month counted from 0, which may lie in another year, or its last day when it is shorter. */
export function clampToMonth(year: number, month: number, day: number): string {
  const lastDay = new Date(Date.UTC(year, month + 1, 0)).getUTCDate()
  return keyOfDay(Date.UTC(year, month, Math.min(day, lastDay)))
}

export const twoDigits = (value: number): string => String(value).padStart(2, '0')

const DAY = 24 * 60 * 60 * 1000

function parts(key: string): [year: number, month: number, day: number] {
  const [year = Number.NaN, month = Number.NaN, day = Number.NaN] = key.split('-').map(Number)
  return [year, month, day]
}

function utc(key: string): number {
  const [year, month, day] = parts(key)
  return Date.UTC(year, month - 1, day)
}

function keyOfDay(time: number): string {
  const day = new Date(time)
  return format(day.getUTCFullYear(), day.getUTCMonth() + 1, day.getUTCDate())
}

const format = (year: number, month: number, day: number) => `${year}-${twoDigits(month)}-${twoDigits(day)}`
