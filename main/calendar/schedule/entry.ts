// Converts Google's calendars and events to the records that the calendar screen shows.
import type { calendar_v3 } from '@googleapis/calendar'
import {
  type CalendarAttendee,
  type CalendarEntry,
  type CalendarSource,
  UNTITLED_EVENT,
} from '#shared/records/calendar.ts'
import { isText } from '#shared/records/reading.ts'
import { type AppCalendarName, LEDGER_CALENDAR, PLAN_CALENDAR } from '../google/app-calendar.ts'
import type { GoogleCalendarEntry, GoogleEvent } from '../google/types.ts'
import { plainNotes } from './notes.ts'

/** A calendar as its own account sees it: `id` is Google's. */
export type AccountCalendar = Omit<CalendarSource, 'accountId' | 'providerId'>

/** The ids of the app's own calendars; null until this device has written to them. */
export interface OwnCalendars {
  ledger: string | null
  plan: string | null
}

const WRITING_ROLES = ['owner', 'writer']
const READING_ROLES = [...WRITING_ROLES, 'writerWithoutPrivateAccess', 'reader']

/** Null for a calendar whose events can't be read. */
export function calendarOf(listed: GoogleCalendarEntry, own: OwnCalendars): AccountCalendar | null {
  const { id, backgroundColor } = listed
  const role = listed.accessRole ?? ''
  if (!id || listed.deleted || !READING_ROLES.includes(role)) return null
  // Without a stored id, a calendar of that name is the app's: another device may have created it.
  const isOwn = (ownId: string | null, { summary }: AppCalendarName) =>
    ownId ? id === ownId : role === 'owner' && listed.summary === summary
  const isPlan = isOwn(own.plan, PLAN_CALENDAR)
  const kind = isOwn(own.ledger, LEDGER_CALENDAR) ? 'ledger' : isPlan ? 'plan' : 'calendar'
  return {
    id,
    title: listed.summaryOverride || listed.summary || id,
    color: backgroundColor && /^#[0-9a-f]{6}$/i.test(backgroundColor) ? backgroundColor : '#2f4a6b',
    timeZone: listed.timeZone || 'UTC',
    writable: WRITING_ROLES.includes(role) && kind !== 'ledger',
    primary: listed.primary ?? false,
    // Google omits `selected` for a hidden calendar. The app's own are shown until the user hides them here.
    selected: kind !== 'calendar' || listed.selected === true,
    kind,
  }
}

/** Null for an event that is cancelled or has no times. */
export function entryOf(event: GoogleEvent, calendar: AccountCalendar): CalendarEntry | null {
  const start = timeOf(event.start)
  const end = timeOf(event.end)
  if (event.status === 'cancelled' || !start || !end) return null

  const properties = privateProperties(event)
  const planned = calendar.kind === 'plan' ? properties : {}
  const sessionId = calendar.kind === 'ledger' ? properties.orvanelSessionId : undefined
  const seriesId = event.recurringEventId || (repeats(event) ? event.id : undefined)
  const originalStart = timeOf(event.originalStartTime)
  const attendees = (event.attendees ?? []).flatMap(attendee => attendeeOf(attendee) ?? [])
  const attendeesOmitted = event.attendeesOmitted ?? false
  const organizedByOther = Boolean(event.organizer && !event.organizer.self)
  const invitedOnce = attendees.filter(attendee => attendee.self && !attendee.organizer).length === 1
  const locked = isProtected(event, calendar)

  return {
    id: event.id ?? '',
    calendarId: calendar.id,
    etag: event.etag ?? '',
    title: event.summary || UNTITLED_EVENT,
    description: plainNotes(event.description ?? ''),
    location: event.location ?? '',
    start,
    end,
    allDay: Boolean(event.start?.date),
    readOnly: locked || (organizedByOther && (hasAttendees(event) || attendeesOmitted)),
    recurring: Boolean(seriesId),
    hasGuests: hasAttendees(event),
    timeboxId: planned.orvanelTimeboxId ?? null,
    itemId: planned.orvanelTaskId ?? planned.orvanelItemId ?? null,
    workspaceId: planned.orvanelWorkspaceId ?? null,
    ...(sessionId && { sessionId }),
    ...(seriesId && { seriesId }),
    ...(originalStart && { originalStart }),
    timeZone: event.start?.timeZone || calendar.timeZone,
    pendingSplit: Boolean(properties.orvanelCalendarSplit),
    ...(event.organizer?.email && { organizer: { ...event.organizer, email: event.organizer.email } }),
    attendees,
    attendeesOmitted,
    canRespond: !locked && organizedByOther && invitedOnce,
  }
}

export const privateProperties = (event: GoogleEvent): Record<string, string | undefined> =>
  event.extendedProperties?.private ?? {}

/** Whether the event is the master of a series. */
export const repeats = (event: GoogleEvent): boolean => Boolean(event.recurrence?.length)

export const hasAttendees = (event: GoogleEvent): boolean => Boolean(event.attendees?.length)

const timeOf = (time?: calendar_v3.Schema$EventDateTime) => time?.date || time?.dateTime

function isProtected(event: GoogleEvent, calendar: AccountCalendar): boolean {
  const { orvanelSessionId, orvanelItemId } = privateProperties(event)
  const special = (event.eventType ?? 'default') !== 'default'
  return Boolean(
    !calendar.writable || !event.etag || event.locked || special || orvanelSessionId || orvanelItemId,
  )
}

export const REPLIES = ['accepted', 'tentative', 'declined'] as const

function attendeeOf(attendee: calendar_v3.Schema$EventAttendee): CalendarAttendee | null {
  const { email, displayName } = attendee
  if (!isText(email)) return null
  return {
    email,
    ...(displayName && { displayName }),
    responseStatus: REPLIES.find(reply => reply === attendee.responseStatus) ?? 'needsAction',
    self: attendee.self ?? false,
    organizer: attendee.organizer ?? false,
    optional: attendee.optional ?? false,
  }
}
