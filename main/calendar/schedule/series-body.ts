import { inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry, EventInput, RepeatSpec } from '#shared/records/calendar.ts'
import { repeatDay } from '#shared/schedule/days.ts'
import {
  basicDay,
  dependsOnWeekStart,
  fromRecurrence,
  isRule,
  partsOf,
  untilDay,
  untilValue,
} from '#shared/schedule/recurrence.ts'
import { repeatDays } from '#shared/schedule/repeat-days.ts'
import { seriesInput } from '#shared/schedule/series-input.ts'
import { seriesMove } from '#shared/schedule/series-move.ts'
import type { GoogleEvent } from '../google/types.ts'
import { checkTimes, type EventBody, eventBody, guestBody, keepStored } from './event-body.ts'
import { movedExceptions } from './exceptions.ts'
import { untilOf, withUntil } from './trimmed.ts'

export interface ReadEvent {
  event: GoogleEvent
  entry: CalendarEntry
}

/** The body for an edit of one occurrence: a patch for the `entire` series, or else the fields of the new one. */
export function seriesBody(
  master: ReadEvent,
  occurrence: ReadEvent,
  edit: EventInput,
  entire: boolean,
): EventBody {
  const lines = master.event.recurrence ?? []
  const zone = master.entry.timeZone
  const spec = fromRecurrence(lines, master.entry, zone)
  if (!entire && !spec) throw refusal('splitThisRecurrenceInGoogleCalendar')
  checkTimes(edit)

  const changed = seriesInput(master.entry, spec, occurrence.entry, edit, entire)
  const earlier = !entire && spec ? startBeforeClockGap(master.entry, spec, occurrence.entry, changed) : null
  const input = { ...changed, ...earlier?.fields }
  const fields = eventBody(input, zone, entire, master.event.end?.timeZone)
  const body = {
    ...keepStored(fields, (entire ? master : occurrence).event),
    ...guestBody(input, master.event),
  }
  const weekStart = lines
    .filter(isRule)
    .flatMap(partsOf)
    .find(part => part.startsWith('WKST='))
  if (weekStart && input.repeat && !dependsOnWeekStart(input.repeat, weekStart.slice('WKST='.length))) {
    body.recurrence = body.recurrence?.map(rule => `${rule};${weekStart}`)
  }
  if (earlier) body.recurrence?.push(earlier.cancelled)
  if (!entire || input.repeat === null) return body

  const move = seriesMove(master.entry, spec, occurrence.entry, edit)
  const series = { ...master.entry, timeZone: input.timeZone ?? zone }
  const rules = body.recurrence ?? movedRules(lines.filter(isRule), spec !== null, series, input)
  const exceptions = lines.filter(line => !isRule(line))
  const recurrence = [
    ...rules,
    ...(move ? exceptions.flatMap(line => movedExceptions(line, series, move)) : exceptions),
  ]
  return recurrence.join() === lines.join() ? body : { ...body, recurrence }
}

/** A rule that we can't read can get another time of day, but not another day. */
function movedRules(rules: string[], readable: boolean, master: CalendarEntry, input: EventInput): string[] {
  const zone = master.timeZone
  if (readable || input.start === master.start) return rules
  if (repeatDay(input, zone) !== repeatDay(master, zone))
    throw refusal('changeTheDayOfThisSeriesInGoogleCalendar')
  return rules.map(rule => {
    const until = untilOf(rule)
    const lastDay = until && untilDay(until, master, zone)
    return lastDay ? withUntil(rule, untilValue(lastDay, input.allDay, zone)) : rule
  })
}

/**
 * If the clocks skip an occurrence's time that night, it begins later. To keep the usual time, a series that
 * is split there begins with the occurrence before, cancelled.
 */
function startBeforeClockGap(
  master: CalendarEntry,
  spec: RepeatSpec,
  occurrence: CalendarEntry,
  input: EventInput,
) {
  const zone = master.timeZone
  const time = localInput(master.start, zone).slice(10)
  const asRuled = Date.parse(input.start) === Date.parse(occurrence.originalStart ?? '')
  const skipped = !master.allDay && !input.allDay && localInput(input.start, zone).slice(10) !== time
  if (!asRuled || !skipped || !input.repeat) return null

  const anchor = repeatDay(master, zone)
  const day = repeatDays(spec, anchor, anchor, repeatDay(input, zone)).at(-1)!
  const start = inputInstant(day + time, zone, true)
  const end = new Date(Date.parse(start) + Date.parse(input.end) - Date.parse(input.start)).toISOString()
  const { count } = input.repeat
  return {
    fields: { start, end, repeat: { ...input.repeat, ...(count && { count: count + 1 }) } },
    cancelled: `EXDATE;TZID=${zone}:${basicDay(day)}${time.replace(':', '')}00`,
  }
}
