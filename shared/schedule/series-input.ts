import { spanDays } from '#shared/dates/date-key.ts'
import type { CalendarEntry, EventInput, RepeatSpec } from '#shared/records/calendar.ts'
import { repeatDay } from './days.ts'
import { seriesGuests } from './guests.ts'
import { repeatDays } from './repeat-days.ts'
import { shiftWeekdays } from './repeat-rule.ts'
import { seriesEdit } from './series-edit.ts'

/** What an edit of one occurrence makes of the `entire` series, or else of the new one that begins with it. */
export function seriesInput(
  master: CalendarEntry,
  spec: RepeatSpec | null,
  occurrence: CalendarEntry,
  edit: EventInput,
  entire: boolean,
): EventInput {
  const zone = master.timeZone ?? 'UTC'
  const input = entire
    ? seriesEdit(master, occurrence, edit)
    : { ...edit, timeZone: zone, guests: seriesGuests(master, occurrence, edit.guests) }
  if (edit.repeat !== undefined || !spec) return input

  const anchor = repeatDay(master, zone)
  const newAnchor = repeatDay(input, zone)
  // UNTIL is an instant: at another time of day, one occurrence more or less would fall before it.
  const endAffected = spec.until !== undefined && Date.parse(input.start) !== Date.parse(master.start)
  if (entire && anchor === newAnchor && input.allDay === master.allDay && !endAffected) return input

  const formerStart = entire ? master.start : (occurrence.originalStart ?? occurrence.start)
  const formerDay = repeatDay({ start: formerStart, allDay: master.allDay }, zone)
  const repeat = shiftWeekdays(spec, spanDays(formerDay, newAnchor))
  if (!entire && spec.count !== undefined) {
    repeat.count = spec.count - repeatDays(spec, anchor, anchor, formerDay).length
  }
  return { ...input, repeat }
}
