import { isDeepStrictEqual } from 'node:util'
import type { calendar_v3 } from '@googleapis/calendar'
import type { Calendar } from './calendars.ts'
import { emptyRange, invalid, refused } from './errors.ts'
import { checkedRecurrence } from './recurrence.ts'
import { checkedTime, instantIn, missingZone } from './times.ts'

export type GoogleEvent = calendar_v3.Schema$Event

/** Google's type lacks null, which removes a property. */
export type EventPatch = Omit<GoogleEvent, 'extendedProperties'> & {
  extendedProperties?: { private?: Record<string, string | null>; shared?: Record<string, string | null> }
}

type Field = keyof GoogleEvent

const MAIN_FIELDS: Field[] = ['summary', 'description', 'location', 'start', 'end', 'recurrence']
const GUEST_RIGHTS: Field[] = ['guestsCanModify', 'guestsCanInviteOthers', 'guestsCanSeeOtherGuests']
const WRITABLE: Field[] = [
  ...MAIN_FIELDS,
  ...GUEST_RIGHTS,
  'attendees',
  'extendedProperties',
  'reminders',
  'transparency',
  'visibility',
  'colorId',
]

/** False is stored for these, since their default is true. */
const KEPT_WHEN_FALSE = ['guestsCanInviteOthers', 'guestsCanSeeOtherGuests', 'useDefault']

/** The fields that a request may write; all others are ignored. */
export function writableFields(sent: EventPatch, query: URLSearchParams): EventPatch {
  const names = [...WRITABLE]
  if (query.get('conferenceDataVersion') === '1') names.push('conferenceData')
  if (query.get('supportsAttachments') === 'true') names.push('attachments')
  return Object.fromEntries(Object.entries(sent).filter(([name]) => names.includes(name as Field)))
}

/** Merges objects at every depth, replaces lists as a whole, and removes keys that are null. */
export function merged(event: GoogleEvent, patch: EventPatch): GoogleEvent {
  const result: Record<string, unknown> = { ...event }
  for (const [name, value] of Object.entries<unknown>(patch)) {
    const before = result[name]
    if (value === null) delete result[name]
    else if (isObject(value)) result[name] = merged(isObject(before) ? before : {}, value)
    else if (value !== undefined) result[name] = value
  }
  return result
}

/** The event as Google would store and return it; throws Google's refusal if it is invalid. */
export function checkedEvent(event: GoogleEvent, calendar: Calendar): GoogleEvent {
  for (const name of ['summary', 'description', 'location'] as const) {
    if (typeof (event[name] ?? '') !== 'string') throw invalid(`Invalid value for: ${name}`)
  }
  const start = checkedTime(event.start, 'start', calendar.timeZone)
  const end = checkedTime(event.end, 'end', calendar.timeZone)
  if (Boolean(start.date) !== Boolean(end.date)) {
    throw invalid('Start and end times must either both be date or both be dateTime.')
  }
  if (instantIn(end, calendar.timeZone) < instantIn(start, calendar.timeZone)) throw emptyRange()
  if (event.recurrence?.length) {
    if (event.recurringEventId) throw invalid('An instance of a series cannot have a recurrence.')
    if (start.dateTime && !start.timeZone) throw missingZone('start')
    if (end.dateTime && !end.timeZone) throw missingZone('end')
  }
  const organizer = { ...event.organizer, self: event.organizer?.email === calendar.id }
  return withoutEmpty({
    ...event,
    start,
    end,
    organizer,
    recurrence: checkedRecurrence(event.recurrence ?? [], start),
    attendees: checkedAttendees(event.attendees ?? [], organizer.email!, calendar.id),
    extendedProperties: {
      private: cutProperties(event.extendedProperties?.private),
      shared: cutProperties(event.extendedProperties?.shared),
    },
  })
}

/**
 * Guests may change only their reply and their own settings of an event; nobody may change the main fields of
 * a locked one.
 */
export function checkRightToChange(before: GoogleEvent, after: GoogleEvent) {
  const changes = (names: Field[]) => names.some(name => !isDeepStrictEqual(before[name], after[name]))
  if (before.locked && changes(MAIN_FIELDS)) throw refused(403, 'forbidden', 'Forbidden')
  if (before.organizer?.self) return
  const others = (event: GoogleEvent) => event.attendees?.filter(attendee => !attendee.self)
  const changesShared = changes(MAIN_FIELDS) || !isDeepStrictEqual(others(before), others(after))
  if (changes(GUEST_RIGHTS) || (changesShared && !before.guestsCanModify)) {
    const message = 'Shared properties can only be changed by the organizer of the event.'
    throw refused(403, 'forbiddenForNonOrganizer', message)
  }
}

/** The event as a user with this role in its calendar sees it. */
export function shown(event: GoogleEvent, { accessRole }: Calendar): GoogleEvent {
  const { kind, id, etag, status, start, end, recurrence, recurringEventId, originalStartTime } = event
  if (status === 'cancelled')
    return withoutEmpty({ kind, id, etag, status, recurringEventId, originalStartTime })
  const seesPrivate = accessRole === 'owner' || accessRole === 'writer'
  if (accessRole === 'freeBusyReader' || (event.visibility === 'private' && !seesPrivate)) {
    const times = { start, end, recurrence, recurringEventId, originalStartTime }
    return withoutEmpty({ kind, id, etag, status, ...times, visibility: 'private' })
  }
  return event.attendeesOmitted ? withOwnReplyOnly(event) : event
}

export const withOwnReplyOnly = (event: GoogleEvent): GoogleEvent =>
  withoutEmpty({ ...event, attendees: event.attendees?.filter(each => each.self), attendeesOmitted: true })

function checkedAttendees(attendees: calendar_v3.Schema$EventAttendee[], organizer: string, holder: string) {
  if (!Array.isArray(attendees)) throw invalid('Invalid value for: attendees')
  return attendees.map(attendee => {
    const email = String(attendee?.email).toLowerCase()
    if (!/^[^\s@]+@[^\s@]+$/.test(email)) throw invalid('Invalid attendee email.')
    const responseStatus = attendee.responseStatus ?? 'needsAction'
    if (!['needsAction', 'declined', 'tentative', 'accepted'].includes(responseStatus)) {
      throw invalid('Invalid attendee response status.')
    }
    return { ...attendee, email, responseStatus, organizer: email === organizer, self: email === holder }
  })
}

function cutProperties(properties: Record<string, string> | undefined): Record<string, string> {
  const kept = Object.entries(properties ?? {}).filter(([name]) => name.length <= 44)
  return Object.fromEntries(kept.map(([name, value]) => [name, String(value).slice(0, 1024)]))
}

function withoutEmpty<Value>(value: Value): Value {
  if (Array.isArray(value)) return value.map(withoutEmpty) as Value
  if (!isObject(value)) return value
  const members = Object.entries(value).map(([name, member]) => [name, withoutEmpty(member)] as const)
  const isKept = ([name, member]: (typeof members)[number]) =>
    member && typeof member === 'object'
      ? Object.keys(member).length > 0
      : Boolean(member) || member === 0 || (member === false && KEPT_WHEN_FALSE.includes(name))
  return Object.fromEntries(members.filter(isKept)) as Value
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
