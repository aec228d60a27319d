import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import { repeatDay } from '#shared/schedule/days.ts'
import {
  dependsOnWeekStart,
  fromRecurrence,
  isRule,
  partsOf,
  untilDay,
  untilValue,
} from '#shared/schedule/recurrence.ts'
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

  const input = seriesInput(master.entry, spec, occurrence.entry, edit, entire)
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
