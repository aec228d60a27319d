import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry, EventInput, RepeatSpec } from '#shared/records/calendar.ts'
import { repeatDay } from './days.ts'
import { onFirstWeekday } from './first-weekday.ts'
import { guestEmails, normalizeGuests } from './guests.ts'
import { movedRepeat } from './moved-repeat.ts'
import { repeatDays, repeatsOn } from './repeat-days.ts'
import { seriesEdit } from './series-edit.ts'
import { ruleDay, seriesMove, seriesZone } from './series-move.ts'

/**
 * The input that an edit of one occurrence gives for the `entire` series, or else for the new one that begins
 * with it.
 */
export function seriesInput(
  master: CalendarEntry,
  spec: RepeatSpec | null,
  occurrence: CalendarEntry,
  edit: EventInput,
  entire: boolean,
): EventInput {
  const timeZone = seriesZone(master, edit)
  if (entire) {
    const move = seriesMove(master, spec, occurrence, edit)
    const input = seriesEdit(master, occurrence, edit, move)
    if (edit.repeat) return onFirstWeekday(input, timeZone)
    return edit.repeat === undefined && move?.repeat ? { ...input, repeat: move.repeat } : input
  }
  const repeat = spec && edit.repeat === undefined && followingRepeat(master, spec, occurrence, edit)
  return { ...edit, timeZone, guests: followingGuests(master, occurrence, edit), ...(repeat && { repeat }) }
}

/** The rule of the new series that begins with an occurrence, and continues the former series from there. */
export function followingRepeat(
  master: CalendarEntry,
  spec: RepeatSpec,
  occurrence: CalendarEntry,
  edit: EventInput,
): RepeatSpec {
  const zone = seriesZone(master, edit)
  const anchor = repeatDay(master, zone)
  const first = ruleDay(master, occurrence)
  if (!repeatsOn(spec, anchor, first)) throw refusal('splitThisRecurrenceInGoogleCalendar')
  const count = spec.count && spec.count - repeatDays(spec, anchor, anchor, first).length
  const moved = movedRepeat({ ...spec, ...(count && { count }) }, first, first, repeatDay(edit, zone))
  if (!moved) throw refusal('changeTheDayOfThisSeriesInGoogleCalendar')
  return moved.spec
}

/**
 * The guests that the form shows, some of whom may be invited to this occurrence alone. Absent when the
 * series has the same.
 */
function followingGuests(master: CalendarEntry, occurrence: CalendarEntry, { guests }: EventInput) {
  if (guests) return normalizeGuests(guests)
  const shown = guestEmails(occurrence)
  const same = shown.toSorted().join() === guestEmails(master).toSorted().join()
  return same || occurrence.attendeesOmitted ? undefined : shown
}
