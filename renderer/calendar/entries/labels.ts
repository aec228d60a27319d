import { toDate } from '#shared/dates/date-key.ts'
import { t } from '#shared/language/translate.ts'
import {
  type CalendarEntry,
  type CalendarSource,
  type EventInput,
  type ScheduleAccount,
  UNTITLED_EVENT,
} from '#shared/records/calendar.ts'
import { dateFormat } from '../../view/date-format.ts'
import { wallClockOf } from './entry.ts'
import { TASK_CALENDAR } from './task-entry.ts'

export const TASK_COLOR = '#597657'
const UNKNOWN_COLOR = '#2f4a6b'

/** How the entries of one calendar are marked. */
export interface SourceLook {
  color: string
  title: string
}

export type LookOf = (calendarId: string) => SourceLook

/** The look of each calendar by its reference; the same object for the same calendar. */
export function sourceLooks(sources: CalendarSource[], accounts: ScheduleAccount[]): LookOf {
  const looks = new Map(
    sources.map(source => [source.id, { color: source.color, title: sourceName(source, accounts) }]),
  )
  looks.set(TASK_CALENDAR, { color: TASK_COLOR, title: t('calendarView.orvanelTasks') })
  const unknown = { color: UNKNOWN_COLOR, title: 'Google Calendar' }
  return calendarId => looks.get(calendarId) ?? unknown
}

export const accountOf = (source: CalendarSource | undefined): string => source?.accountId ?? 'primary'

/** A calendar's title, with its account's address once there are several accounts. */
export function sourceName(source: CalendarSource, accounts: ScheduleAccount[]): string {
  const email = accounts.length > 1 && accounts.find(({ id }) => id === accountOf(source))?.email
  return email ? `${source.title} · ${email}` : source.title
}

/** An event as it is shown: one without a title says so in the language of the window. */
export function withShownTitle(entry: CalendarEntry): CalendarEntry {
  const title = t('calendarView.untitledEvent')
  return entry.title === UNTITLED_EVENT && title !== UNTITLED_EVENT ? { ...entry, title } : entry
}

/** The input as it is sent, so that the shown words for "no title" don't become the title. */
export const withSentTitle = <Input extends Pick<EventInput, 'title'>>(input: Input): Input =>
  input.title === t('calendarView.untitledEvent') ? { ...input, title: UNTITLED_EVENT } : input

export function responseLabel(status: string | undefined): string | null {
  if (status === 'accepted') return t('calendarGuests.yes')
  if (status === 'tentative') return t('calendarGuests.maybe')
  if (status === 'declined') return t('calendarGuests.no')
  return status === 'needsAction' ? t('calendarGuests.awaitingResponse') : null
}

/** An entry's accessible name: title, start and calendar. */
export function entryName(entry: CalendarEntry, look: SourceLook, zone: string): string {
  const start = entry.allDay ? t('common.allDay') : wallClockOf(entry, zone).start.replace('T', ' ')
  return `${entry.title}, ${start}, ${look.title}`
}

/**
 * The time that a timed entry's block shows on one of its days. The start of an earlier day would read as a time of
 * this one, so the last day shows the end, and the days between show nothing.
 */
export function timeOnDay(entry: CalendarEntry, day: string, zone: string, withEnd = false): string {
  const { start, end } = wallClockOf(entry, zone)
  const [from, until] = [start.slice(11), `–${end.slice(11)}`]
  if (start.startsWith(day)) return withEnd ? from + until : from
  if (!end.startsWith(day)) return ''
  return withEnd ? from + until : until
}

const monthAndYear = dateFormat({ month: 'long', year: 'numeric' })
const monthAndDay = dateFormat({ month: 'short', day: 'numeric' })

export const monthTitle = (day: string): string => monthAndYear(toDate(day))

export const dayWithMonth = (day: string): string => monthAndDay(toDate(day))

export const dayNumber = (day: string): number => Number(day.slice(8))
