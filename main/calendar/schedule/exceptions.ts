// EXDATE and RDATE lines: the dates excluded from a series' rule, and those added to it.
import { inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { DAY_MS, isoDay } from '#shared/schedule/days.ts'
import { basicDay, basicTime, readBasicDate } from '#shared/schedule/recurrence.ts'
import type { SeriesMove } from '#shared/schedule/series-move.ts'

/** The line with only its values before `end`; none if no value is left. */
export function exceptionsBefore(line: string, end: number, seriesZone: string): string[] {
  const { head, values } = readLine(line, seriesZone)
  const kept = values.filter(({ at }) => at < end)
  return kept.length > 0 ? [`${head}:${kept.map(({ text }) => text).join(',')}`] : []
}

/** The line for a series that was moved; none if no value applies to the new rule. */
export function movedExceptions(line: string, master: CalendarEntry, move: SeriesMove): string[] {
  const zone = master.timeZone
  const clock = (at: number | string) =>
    master.allDay ? new Date(at).getTime() : Date.parse(`${localInput(new Date(at), zone)}Z`)
  const { head, values } = readLine(line, zone)
  const moved = values.flatMap(({ at }) => {
    const day = move.dayOf(new Date(clock(at)).toISOString().slice(0, 10))
    if (day === null) return []
    // An added date can have its own time of day, which keeps its distance to the series' time.
    const apart = master.allDay || move.allDay ? 0 : (clock(at) % DAY_MS) - (clock(master.start) % DAY_MS)
    return move.allDay ? basicDay(day) : basicTime(new Date(isoDay(day).getTime() + move.time + apart))
  })
  const name = head.split(';')[0]
  return moved.length > 0 ? [`${name};${move.allDay ? 'VALUE=DATE' : `TZID=${zone}`}:${moved.join(',')}`] : []
}

function readLine(line: string, seriesZone: string) {
  const [, head, values] = /^((?:EXDATE|RDATE)(?:;[^:]*)?):(.*)$/.exec(line) ?? []
  if (head === undefined || values === undefined)
    throw refusal('splitThisSeriesAndItsExceptionsInGoogleCalendar')
  const zone = /;TZID="?([^;"]+)/.exec(head)?.[1] ?? seriesZone
  return { head, values: values.split(',').map(text => ({ text, at: instantOf(text, zone) })) }
}

/** The instant of a value; for a day, its midnight in UTC. */
function instantOf(value: string, zone: string): number {
  const date = readBasicDate(value)
  if (!date) throw refusal('couldNotVerifyTheRecurrenceExceptionDates')
  const { day, time, utc } = date
  if (!time) return isoDay(day).getTime()
  if (utc) return Date.parse(`${day}T${time}Z`)
  return Date.parse(inputInstant(`${day}T${time.slice(0, 5)}`, zone, true)) + Number(time.slice(6)) * 1000
}
