import { addDays } from '#shared/dates/date-key.ts'
import { localInput } from '#shared/dates/wall-clock.ts'
import { t } from '#shared/language/translate.ts'
import type { CalendarAttendee, CalendarEntry, EventInput, SeriesInfo } from '#shared/records/calendar.ts'
import type { ScheduleChange } from '#shared/records/item.ts'
import { createdEventId } from '#shared/schedule/created-id.ts'
import { DAY_MINUTES, MINUTE_MS, minuteOf, minuteTime } from '../entries/days.ts'
import { BLANK_ENTRY, key } from '../entries/entry.ts'
import { taskEntry, taskKey } from '../entries/task-entry.ts'
import type { EditorState } from './editor-form.ts'
import type { Write, WritePreview } from './state.ts'

/** The id prefix of previewed occurrences, whose ids aren't known yet. */
export const PENDING = 'pending:'

type TaskChange = Omit<ScheduleChange, 'seen'>

export type Written = Pick<Write, 'entry' | 'item' | 'calendarId' | 'requestId'>

/** The key of the event or task that is written. A new event has its final id from the start. */
export const writtenKey = ({ entry, item, calendarId, requestId }: Written): string =>
  item ? taskKey(item) : key(entry ?? { calendarId, id: createdEventId(requestId) })

/** The preview of a write, and the change for a task. Throws if a task can't have these times. */
export function prepareWrite(
  { entry, item, input, calendarId, requestId }: Write,
  zone: string,
): { taskChange: TaskChange | null; preview: WritePreview } {
  if (item) {
    const taskChange = taskChangeOf(input, zone)
    const changed = { ...item, ...taskChange }
    return { taskChange, preview: { id: taskKey(item), entry: taskEntry(changed, zone), item: changed } }
  }
  const base = entry ?? { ...BLANK_ENTRY, id: createdEventId(requestId), calendarId }
  const guests = input?.guests && {
    attendees: attendeesOf(base.attendees, input.guests),
    hasGuests: input.guests.length > 0,
  }
  const changed = input && { ...base, ...input, ...guests }
  return { taskChange: null, preview: { id: key(base), entry: changed, item: null } }
}

/** The attendees of an event that has been given these guests. */
function attendeesOf(attendees: CalendarAttendee[], guests: string[]): CalendarAttendee[] {
  const known = new Map(attendees.map(attendee => [attendee.email.toLowerCase(), attendee]))
  const invited = { responseStatus: 'needsAction', self: false, organizer: false, optional: false } as const
  return [
    ...attendees.filter(({ organizer }) => organizer),
    ...guests.map(email => known.get(email) ?? { email, ...invited }),
  ]
}

/** Whether a write may change many occurrences. */
export const changesSeries = ({ entry, item, input }: Pick<Write, 'entry' | 'item' | 'input'>): boolean =>
  !item && Boolean(entry?.recurring || input?.repeat)

/** The displayed entries that a change of `entry` affects. */
export function affectedEntries(
  shown: CalendarEntry[],
  entry: CalendarEntry,
  scope: EditorState['scope'] = 'single',
): CalendarEntry[] {
  if (scope === 'single' || !entry.seriesId) return [entry]
  return shown.filter(
    other =>
      other.calendarId === entry.calendarId &&
      other.seriesId === entry.seriesId &&
      (scope === 'all' || ruleStart(other) >= ruleStart(entry)),
  )
}

/** Whether a change affects the entire series, as "this and following" from the first occurrence does. */
export const changesEntireSeries = (
  series: SeriesInfo,
  entry: CalendarEntry,
  scope: EditorState['scope'],
): boolean =>
  scope === 'all' || (scope === 'following' && Date.parse(series.master.start) === ruleStart(entry))

const ruleStart = ({ originalStart, start }: CalendarEntry): number => Date.parse(originalStart ?? start)

/** The change for a task. It has one date, so it can end on the next day only at an earlier time of day. */
function taskChangeOf(input: EventInput | null, zone: string): TaskChange {
  if (!input) return { dueDate: null, startTime: null, endTime: null }
  const tooLong = () => new Error(t('calendarView.scheduleTheTaskWithinOneDayOrEndIt'))
  if (input.allDay) {
    if (input.end !== addDays(input.start, 1)) throw tooLong()
    return { dueDate: input.start, startTime: null, endTime: null }
  }
  const [dueDate, startTime] = localInput(input.start, zone).split('T') as [string, string]
  const [endDay, endTime] = localInput(input.end, zone).split('T') as [string, string]
  const length = Date.parse(input.end) - Date.parse(input.start)
  if (length >= DAY_MINUTES * MINUTE_MS || (endDay !== dueDate && endTime > startTime)) throw tooLong()
  // When clocks go back, the end can be earlier than the start in local time. A task would then end on the next day.
  if (endDay === dueDate && endTime <= startTime) {
    return {
      dueDate,
      startTime,
      endTime: minuteTime((minuteOf(startTime) + Math.round(length / MINUTE_MS)) % DAY_MINUTES),
    }
  }
  return { dueDate, startTime, endTime }
}
