import { addDays, dateKey, spanDays, toDate, twoDigits } from '#shared/dates/date-key.ts'
import { t } from '#shared/language/translate.ts'
import { validCalendarDay } from '#shared/schedule/days.ts'
import { dateFormat } from './date-format.ts'

export const todayKey = (now = new Date()): string => dateKey(now)

export const dateKeyIn = (days: number, now = new Date()): string => addDays(dateKey(now), days)

/** Whether a day is valid, and in a usable year. While a year is typed, the calendar's hidden date field reports years such as 0020. */
export const isUsableDay = (day: string): boolean => validCalendarDay(day) && day > '1001' && day < '9999'

/** Negative for days that are past. */
export const daysUntil = (key: string, now = new Date()): number => spanDays(dateKey(now), key)

/** The local time of an instant, such as 09:30. */
export function timeHM(iso: string): string {
  const at = new Date(iso)
  return `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`
}

const numericDate = dateFormat({})
const dayAndTime = dateFormat({ month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' })
const dayAndWeekday = dateFormat({ month: 'short', day: 'numeric', weekday: 'short' })
const dayOfYear = dateFormat({ year: 'numeric', month: 'short', day: 'numeric', weekday: 'short' })
const shortWeekday = dateFormat({ weekday: 'short' })

export const localDate = (iso: string): string => numericDate(new Date(iso))

export const when = (iso: string): string => dayAndTime(new Date(iso))

/** "Today", "Tomorrow", "In 2 days", or the date, which needs its year only if it is more than a year away. */
export function dayLabel(key: string, now = new Date()): string {
  const days = daysUntil(key, now)
  if (days === 0) return t('common.today')
  if (days === 1) return t('format.tomorrow2')
  if (days === 2) return t('format.in2Days')
  return (days > 365 ? dayOfYear : dayAndWeekday)(toDate(key))
}

/** Weekday numbers as they are shown, Monday first; 0 is Sunday. */
export const WEEKDAY_ORDER = [1, 2, 3, 4, 5, 6, 0]

// 1 January 2023 was a Sunday.
export const displayWeekday = (day: number): string => shortWeekday(new Date(2023, 0, 1 + day))

export function weekdaysLabel(days: Iterable<number>): string {
  const chosen = new Set(days)
  const names = WEEKDAY_ORDER.filter(day => chosen.has(day))
  const set = names.join('')
  if (set === '1234560') return t('format.everyDay')
  if (set === '12345') return t('format.weekdays')
  return set === '60' ? t('format.weekends') : names.map(displayWeekday).join(' ')
}
