import { inputInstant } from '#shared/dates/wall-clock.ts'
import { refusal } from '#shared/language/refusal.ts'
import { isoDay } from '#shared/schedule/days.ts'
import { isRule, partsOf, readBasicDate, untilBefore } from '#shared/schedule/recurrence.ts'
import type { GoogleEvent } from '../google/types.ts'
import { instant } from './checks.ts'

/** The recurrence lines of a series that ends just before `cut`. Trimming again changes nothing. */
export function trimmed(master: GoogleEvent, cut: string): string[] {
  const lines = master.recurrence ?? []
  if (lines.filter(isRule).length !== 1) throw refusal('splitThisRecurrenceInGoogleCalendar')
  const allDay = Boolean(master.start?.date)
  const end = instant(cut, allDay)
  const zone = master.start?.timeZone || 'UTC'
  return lines.flatMap(line =>
    isRule(line) ? withUntil(line, untilBefore(end, allDay)) : exceptionsBefore(line, Date.parse(end), zone),
  )
}

/** An RRULE line with this end in place of its COUNT or UNTIL. */
export function withUntil(rule: string, until: string): string {
  const kept = partsOf(rule).filter(part => !/^(COUNT|UNTIL)=/.test(part))
  return `RRULE:${[...kept, `UNTIL=${until}`].join(';')}`
}

/** An EXDATE or RDATE line with only its values before `end`; no line when none is left. */
function exceptionsBefore(line: string, end: number, seriesZone: string): string[] {
  const [, head, values] = /^((?:EXDATE|RDATE)(?:;[^:]*)?):(.*)$/.exec(line) ?? []
  if (head === undefined || values === undefined)
    throw refusal('splitThisSeriesAndItsExceptionsInGoogleCalendar')
  const zone = /;TZID="?([^;"]+)/.exec(head)?.[1] ?? seriesZone
  const kept = values.split(',').filter(value => exceptionTime(value, zone) < end)
  return kept.length > 0 ? [`${head}:${kept.join(',')}`] : []
}

function exceptionTime(value: string, zone: string): number {
  const date = readBasicDate(value)
  if (!date) throw refusal('couldNotVerifyTheRecurrenceExceptionDates')
  const { day, time, utc } = date
  if (!time) return isoDay(day).getTime()
  if (utc) return Date.parse(`${day}T${time}Z`)
  return Date.parse(inputInstant(`${day}T${time.slice(0, 5)}`, zone)) + Number(time.slice(6)) * 1000
}
