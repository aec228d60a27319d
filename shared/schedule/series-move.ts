import { addDays, spanDays } from '#shared/dates/date-key.ts'
import { localInput } from '#shared/dates/wall-clock.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry, EventInput, RepeatSpec } from '#shared/records/calendar.ts'
import { DAY_MS, isoDay, repeatDay, sameTiming } from './days.ts'
import { type MovedRepeat, movedRepeat } from './moved-repeat.ts'

/** How an edit of one occurrence moves its whole series. */
export interface SeriesMove extends Pick<MovedRepeat, 'anchor' | 'dayOf'> {
  /** The rule, when it has to be written again. */
  repeat?: RepeatSpec
  allDay: boolean
  /** When every occurrence begins, in milliseconds after midnight on a clock in the series' zone. */
  time: number
  length: number
}

/**
 * Null when the edit didn't change the occurrence's times: even if they differ from the series', the series
 * keeps its own.
 */
export function seriesMove(
  master: CalendarEntry,
  spec: RepeatSpec | null,
  occurrence: CalendarEntry,
  edit: EventInput,
): SeriesMove | null {
  if (sameTiming(occurrence, edit)) return null
  const zone = seriesZone(master, edit)
  const series = clockTimes(master, zone)
  const before = clockTimes(occurrence, zone)
  const after = clockTimes(edit, zone)
  const from = ruleDay(master, occurrence)

  // What the user changed gets the new value, even if the occurrence had been moved alone. The rest stays as it is.
  const alike = master.allDay === occurrence.allDay && occurrence.allDay === edit.allDay
  const day = after.day === before.day ? from : after.day
  const start = isoDay(day).getTime() + (alike && after.time === before.time ? series.time : after.time)
  const to = new Date(start).toISOString().slice(0, 10)

  const shifted = {
    anchor: addDays(series.day, spanDays(from, to)),
    dayOf: (day: string) => addDays(day, spanDays(from, to)),
  }
  const moved = spec && movedRepeat(spec, series.day, from, to)
  if (spec && !moved && edit.repeat === undefined) throw refusal('changeTheDayOfThisSeriesInGoogleCalendar')
  const time = start - isoDay(to).getTime()
  // UNTIL is an instant: with another time of day, it would include one occurrence more or less.
  const changesRule = from !== to || edit.allDay !== master.allDay || (spec?.until && time !== series.time)
  return {
    ...(moved ?? shifted),
    ...(moved && changesRule && { repeat: moved.spec }),
    allDay: edit.allDay,
    time,
    length: alike && after.length === before.length ? series.length : after.length,
  }
}

/** The day on which the series' rule has an occurrence, wherever that was moved since. */
export const ruleDay = (master: CalendarEntry, occurrence: CalendarEntry): string =>
  occurrence.originalStart
    ? repeatDay({ start: occurrence.originalStart, allDay: master.allDay }, master.timeZone ?? 'UTC')
    : repeatDay(occurrence, master.timeZone ?? 'UTC')

/** The zone of the series after an edit. Days have none, so an all-day series takes that of the time it gets. */
export const seriesZone = (master: CalendarEntry, edit: EventInput): string =>
  (master.allDay && !edit.allDay && edit.timeZone) || (master.timeZone ?? 'UTC')

function clockTimes(event: EventInput, zone: string) {
  const clock = (time: string) => Date.parse(event.allDay ? time : `${localInput(time, zone)}Z`)
  const start = clock(event.start)
  const midnight = Math.floor(start / DAY_MS) * DAY_MS
  return {
    day: new Date(midnight).toISOString().slice(0, 10),
    time: start - midnight,
    length: clock(event.end) - start,
  }
}
