import { addDays, spanDays, weekdayOf } from '#shared/dates/date-key.ts'
import { deviceZone, inputInstant, localInput } from '#shared/dates/wall-clock.ts'
import { t } from '#shared/language/translate.ts'
import type {
  AttendanceReply,
  CalendarEntry,
  EventInput,
  RepeatSpec,
  SeriesInfo,
} from '#shared/records/calendar.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import { repeatDay, sameTiming, validCalendarDay } from '#shared/schedule/days.ts'
import { guestEmails, normalizeGuests } from '#shared/schedule/guests.ts'
import { isInLastWeekOfMonth } from '#shared/schedule/repeat-rule.ts'
import { seriesInput } from '#shared/schedule/series-input.ts'
import { addMinutes, atMinute, MINUTE_MS } from '../entries/days.ts'
import { type Timing, zoneOfEntry } from '../entries/entry.ts'
import { changesEntireSeries } from './write-preview.ts'

/**
 * The values of the editor's fields. Start and end are local times in the editor's zone, or the first and last day of an
 * all-day event. `guests` and `repeat` are present only once the user has changed them.
 */
export type EventForm = Omit<EventInput, 'timeZone'>

export interface EditorState {
  /** Null for a new event, and for a task without a date. */
  entry: CalendarEntry | null
  item: CalendarTask | null
  form: EventForm
  dirty: boolean
  /** Identifies this opening of the editor, and its create request, so that a retry can't create a second event. */
  requestId: string
  calendarId: string
  /** The zone of a new event that replaces a deleted one; otherwise the entry's or the page's is used. */
  timeZone?: string
  scope?: 'single' | 'following' | 'all'
  replyScope?: 'single' | 'all'
  series?: SeriesInfo
  seriesLoading?: boolean
  /** The start day for which the user set the form's rule. */
  repeatSetFor?: string
  /** Addresses typed but not added yet. */
  guestInput?: string
  /** The answer last sent from this editor. */
  response?: AttendanceReply['status']
  /** A series write or reply was sent. A retry must send the same etags, so the editor isn't refreshed. */
  submitted?: boolean
  /** Why it couldn't be saved. */
  reason?: string
}

/** The time of a new event. Without a minute, it is an all-day event. */
export interface NewSpan {
  day: string
  minute: number | null
  end: number
}

export const zoneOfEditor = (
  { entry, timeZone }: Pick<EditorState, 'entry' | 'timeZone'>,
  pageZone: string,
): string => zoneOfEntry(entry, timeZone ?? pageZone)

export function editForm(input: EventInput, zone = deviceZone()): EventForm {
  const { title, description, location, allDay, start, end } = input
  const times = allDay
    ? { start, end: addDays(end, -1) }
    : { start: localInput(start, zone), end: localInput(end, zone) }
  return { title, description, location, allDay, ...times }
}

/** The form of a new event, or of a task that gets its first date. Times skipped by a clock change move later. */
export function newForm(item: CalendarTask | null, { day, minute, end }: NewSpan, zone: string): EventForm {
  const text = { title: item?.title ?? '', description: '', location: '' }
  if (minute === null) return { ...text, allDay: true, start: day, end: day }
  const start = atMinute(day, minute, zone, true)
  const shiftedEnd = atMinute(day, end, zone, true)
  const last = shiftedEnd > start ? shiftedEnd : addMinutes(start, end - minute)
  return editForm({ ...text, allDay: false, start, end: last }, zone)
}

/**
 * Keeps the days that the fields show, even where the page's zone has others: a series on Mondays would otherwise move
 * to Sundays. `timed` is the form from before it became an all-day one, whose times of day it gets back.
 */
export function withAllDay(form: EventForm, allDay: boolean, timed: EventForm = form): Partial<EventForm> {
  const [start, end] = [form.start.slice(0, 10), form.end.slice(0, 10)]
  // An event until midnight has nothing of the day on which it ends.
  const endsAtMidnight = timed.end.endsWith('T00:00') && timed.end > timed.start
  const moved = (day: string, by: number) => (day && endsAtMidnight ? addDays(day, by) : day)
  if (allDay) return { allDay, start, end: moved(end, -1) }
  const at = (from: string, to: string, last = end) => ({
    start: start && start + from,
    end: last && last + to,
  })
  const former = at(timed.start.slice(10), timed.end.slice(10), moved(end, 1))
  const hasTimes = !timed.allDay && former.end > former.start
  return { allDay, ...(hasTimes ? former : at('T09:00', 'T09:30')) }
}

/** What a clock in `zone` shows at a local time of another zone. Days and incomplete times are returned unchanged. */
export function shownIn(zone: string, time: string, timeZone: string): string {
  try {
    return zone === timeZone ? time : localInput(inputInstant(time, timeZone, true), zone)
  } catch {
    return time
  }
}

/** The input to send on saving. Throws the message for the user if the form is invalid. */
export function formInput(editor: EditorState, pageZone: string): EventInput {
  const { form, entry, guestInput = '' } = editor
  const guests = guestInput.trim() ? addGuests(form.guests ?? guestEmails(entry), guestInput) : form.guests
  const input = { ...chosenForm(editor), ...formTimes(editor, pageZone), ...(guests && { guests }) }
  if (!(Date.parse(input.end) > Date.parse(input.start)))
    throw new Error(t('calendarView.setTheEndAfterTheStart'))
  return input
}

/** Adds typed addresses. Accepts the lists of mail apps, such as `"Kim, Mina" <mina@example.com>; jun@example.com,`. */
export function addGuests(guests: string[], typed: string): string[] {
  const addresses = typed
    .replace(/"[^"]*"/g, '')
    .split(/[,;\n]/)
    .map(text => /<([^<>]*)>\s*$/.exec(text)?.[1] ?? text)
  return normalizeGuests([...guests, ...addresses.filter(address => address.trim())])
}

/** The duration as text; '' while the times are invalid. */
export function durationLabel(editor: EditorState, pageZone: string): string {
  const times = readableTimes(editor, pageZone)
  if (!times) return ''
  if (editor.form.allDay) {
    const count = spanDays(times.start, times.end)
    return count > 0 ? t('calendarView.days', { count }) : ''
  }
  const total = Math.round((Date.parse(times.end) - Date.parse(times.start)) / MINUTE_MS)
  if (!(total > 0)) return ''
  const hours = total >= 60 && t('calendarView.h', { minutes: Math.floor(total / 60) })
  const minutes = total % 60 > 0 && t('calendarView.m', { minutes: total % 60 })
  return [hours, minutes].filter(Boolean).join(' ')
}

/** The first day of the saved rule. For a whole series that is its first day, not that of the opened occurrence. */
export function repeatAnchor(editor: EditorState, pageZone: string): string {
  const saved = savedSeries(editor, pageZone)
  return saved ? repeatDay(saved, saved.timeZone ?? pageZone) : editor.form.start.slice(0, 10)
}

/** The rule that will be saved: the user's, or else the series' own, adjusted to the changed times. */
export function shownRule(editor: EditorState, pageZone: string): RepeatSpec | null {
  const { series } = editor
  const { repeat } = chosenForm(editor)
  if (repeat !== undefined) return repeat
  return savedSeries(editor, pageZone)?.repeat ?? series?.repeat ?? null
}

/** The times of a new or moved event once it is saved; null if they are unchanged or invalid. */
export function draftTiming(editor: EditorState, pageZone: string): Timing | null {
  const times = readableTimes(editor, pageZone)
  if (!times || !(Date.parse(times.end) > Date.parse(times.start))) return null
  const timing = { allDay: editor.form.allDay, start: times.start, end: times.end }
  return editor.entry && sameTiming(editor.entry, timing) ? null : timing
}

/** The form. If the start day has changed since the user set a rule, the rule's weekdays are adjusted. */
function chosenForm({ form, entry, series, repeatSetFor: from }: EditorState): EventForm {
  const { repeat } = form
  const to = form.start.slice(0, 10)
  if (!repeat || !from || from === to || !validCalendarDay(from) || !validCalendarDay(to)) return form
  const { weekdays, monthly } = repeat
  // A rule without weekdays, or another one made weekly, begins with that of its day.
  const former = series && (series.repeat?.weekdays ?? [weekdayOf(from)])
  const areChosen = former && former.toSorted().join() !== weekdays?.toSorted().join()
  const follow = (weekday: number) => {
    // The weekdays of a series move with it, unless the user chose others. In a new event, only that of the start moves.
    if (areChosen) return weekday
    if (entry?.recurring) return (weekday + weekdayOf(to) - weekdayOf(from) + 7) % 7
    return weekday === weekdayOf(from) && !weekdays!.includes(weekdayOf(to)) ? weekdayOf(to) : weekday
  }
  const noLongerLast = monthly === 'lastWeekday' && !isInLastWeekOfMonth(to)
  return {
    ...form,
    repeat: {
      ...repeat,
      ...(weekdays && { weekdays: weekdays.map(follow) }),
      ...(noLongerLast && { monthly: 'weekday' }),
    },
  }
}

/** The series as it will be saved; null for a single occurrence, or if the form is invalid. */
function savedSeries(editor: EditorState, pageZone: string): EventInput | null {
  const { entry, series, scope = 'single' } = editor
  const times = readableTimes(editor, pageZone)
  if (!entry || !series || !times || scope === 'single') return null
  try {
    const entire = changesEntireSeries(series, entry, scope)
    const input = { ...chosenForm(editor), ...times }
    return seriesInput(series.master, series.repeat, entry, input, entire)
  } catch {
    return null
  }
}

function formTimes(editor: EditorState, pageZone: string) {
  const { form, entry } = editor
  const timeZone = zoneOfEditor(editor, pageZone)
  if (form.allDay) return { timeZone, start: form.start, end: addDays(form.end, 1) }
  // An unedited time keeps its seconds, and stays the same instant when clocks go back.
  const asInstant = (edge: 'start' | 'end') =>
    entry && !entry.allDay && localInput(entry[edge], timeZone) === form[edge]
      ? entry[edge]
      : inputInstant(form[edge], timeZone)
  return { timeZone, start: asInstant('start'), end: asInstant('end') }
}

/** The form's times; null if a field is incomplete or a clock change skips its time. */
function readableTimes(editor: EditorState, pageZone: string) {
  try {
    return editor.form.start && editor.form.end ? formTimes(editor, pageZone) : null
  } catch {
    return null
  }
}

/** The input to send on saving; undefined if it would change nothing, but still send a mail to the event's guests. */
export function changedInput(editor: EditorState, pageZone: string): EventInput | undefined {
  const { entry, dirty, scope, series } = editor
  if (entry && !dirty) return undefined
  const input = formInput(editor, pageZone)
  const { guests, repeat } = input
  // The following occurrences don't have what this one was given alone, nor its etag.
  const followsSeries = scope !== 'following' || entry?.etag === series?.master.etag
  const isSame =
    entry &&
    followsSeries &&
    sameTiming(entry, input) &&
    (['title', 'description', 'location'] as const).every(field => input[field] === entry[field]) &&
    (!guests || guests.toSorted().join() === guestEmails(entry).toSorted().join()) &&
    (repeat === undefined || JSON.stringify(repeat) === JSON.stringify(ruleBefore(editor, pageZone)))
  return isSame ? undefined : input
}

/** The rule that would be saved without the user's changes to it. */
function ruleBefore(editor: EditorState, pageZone: string): RepeatSpec | null {
  const { repeat: _, ...form } = editor.form
  return shownRule({ ...editor, form }, pageZone)
}
