import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import { repeatDay } from '#shared/schedule/days.ts'
import { fromRecurrence, isRule, partsOf, untilDay, untilValue } from '#shared/schedule/recurrence.ts'
import type { GoogleEvent } from '../google/types.ts'
import { checkTimes, type EventBody, eventBody, guestBody, keepUntitled } from './event-body.ts'
import { withUntil } from './trimmed.ts'

export interface ReadEvent {
  event: GoogleEvent
  entry: CalendarEntry
}

/** What an edit of one occurrence writes: a patch for the `entire` series, or else the fields of the new one. */
export async function seriesBody(
  master: ReadEvent,
  occurrence: ReadEvent,
  edit: EventInput,
  entire: boolean,
): Promise<EventBody> {
  const lines = master.event.recurrence ?? []
  const zone = master.entry.timeZone
  const spec = fromRecurrence(lines, master.entry, zone)
  if (!entire && !spec) throw refusal('splitThisRecurrenceInGoogleCalendar')
  checkTimes(edit)

  // Loaded on first use: it brings the rule expander with it.
  const { seriesInput } = await import('#shared/schedule/series-input.ts')
  const input = seriesInput(master.entry, spec, occurrence.entry, edit, entire)
  const fields = keepUntitled(eventBody(input, zone, entire), (entire ? master : occurrence).event)
  const body = { ...fields, ...guestBody(input, master.event) }
  if (!entire) return body

  // Occurrences cancelled or added outside the rule stay so.
  if (body.recurrence?.length) body.recurrence.push(...lines.filter(line => !isRule(line)))
  const keepsUnreadableRule = !spec && input.repeat === undefined
  return keepsUnreadableRule ? { ...body, ...movedUnreadableRule(lines, master.entry, input) } : body
}

/** A rule that we can't rewrite can follow its series to another time of day, but not to another day. */
function movedUnreadableRule(lines: string[], master: CalendarEntry, input: EventInput): EventBody {
  const zone = master.timeZone
  if (repeatDay(input, zone) !== repeatDay(master, zone))
    throw refusal('changeTheDayOfThisSeriesInGoogleCalendar')
  if (input.start === master.start) return {}

  const keepingLastDay = (rule: string) => {
    const until = partsOf(rule).find(part => part.startsWith('UNTIL='))
    const lastDay = until && untilDay(until.slice('UNTIL='.length), master, zone)
    return lastDay ? withUntil(rule, untilValue(lastDay, input.allDay, zone)) : rule
  }
  const recurrence = lines.map(line => (isRule(line) ? keepingLastDay(line) : line))
  return recurrence.some((line, index) => line !== lines[index]) ? { recurrence } : {}
}
