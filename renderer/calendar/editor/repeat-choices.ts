import { addDays, weekdayOf } from '#shared/dates/date-key.ts'
import { t } from '#shared/language/translate.ts'
import type { RepeatSpec } from '#shared/records/calendar.ts'
import { displayWeekday, WEEKDAY_ORDER } from '../../view/days.ts'

export const FREQUENCIES = {
  DAILY: 'calendarRepeatFields.daily',
  WEEKLY: 'calendarRepeatFields.weekly',
  MONTHLY: 'calendarRepeatFields.monthly',
  YEARLY: 'calendarRepeatFields.yearly',
} as const

export type RepeatEnd = 'never' | 'until' | 'count'

/** A rule in one line. */
export function calendarRepeatLabel(value: RepeatSpec | null): string {
  if (!value) return t('calendarRepeatFields.doesNotRepeat')
  const { frequency, interval, weekdays = [], until, count } = value
  let label = interval === 1 ? t(FREQUENCIES[frequency]) : t(`repeat.every.${frequency}`, { count: interval })
  if (frequency === 'WEEKLY' && weekdays.length > 0) {
    const days = WEEKDAY_ORDER.filter(day => weekdays.includes(day))
    label += ` ${days.map(displayWeekday).join('·')}`
  }
  if (until) return label + t('calendarRepeatFields.until', { until })
  return count ? label + t('calendarRepeatFields.occurrences', { count }) : label
}

/** Interval and end carry over to another frequency; weekdays and the monthly pattern don't. */
export function withFrequency(
  value: RepeatSpec | null,
  frequency: RepeatSpec['frequency'],
  day: string,
): RepeatSpec {
  const { weekdays: _, monthly: __, ...kept } = value ?? { interval: 1 }
  return { ...kept, frequency, ...(frequency === 'WEEKLY' && { weekdays: [weekdayOf(day)] }) }
}

export function endOf({ until, count }: RepeatSpec): RepeatEnd {
  if (until !== undefined) return 'until'
  return count === undefined ? 'never' : 'count'
}

export function withEnd(
  { until: _, count: __, ...rule }: RepeatSpec,
  end: RepeatEnd,
  day: string,
): RepeatSpec {
  if (end === 'until') return { ...rule, until: addDays(day, 30) }
  return end === 'count' ? { ...rule, count: 10 } : rule
}
