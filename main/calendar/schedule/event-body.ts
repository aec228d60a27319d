// Checks the user's input and converts it to Google's format.
import { refusal } from '#shared/language/refusal.ts'
import { type EventInput, UNTITLED_EVENT } from '#shared/records/calendar.ts'
import { isRecord } from '#shared/records/reading.ts'
import { DAY_MS } from '#shared/schedule/days.ts'
import { normalizeGuests } from '#shared/schedule/guests.ts'
import { toRecurrence } from '#shared/schedule/recurrence.ts'
import type { GoogleEvent } from '../google/types.ts'
import { checkText, instant, lengthOf } from './checks.ts'
import { hasAttendees } from './entry.ts'
import { zoneKey } from './keys.ts'
import { plainNotes, storedNotes } from './notes.ts'

export type EventBody = Pick<
  GoogleEvent,
  'summary' | 'description' | 'location' | 'start' | 'end' | 'recurrence' | 'attendees'
>

/**
 * A `patch` also has null for the other form of time, which Google needs to change between all-day and timed. `endZone` is
 * the end's own zone, as a flight may have.
 */
export function eventBody(
  input: EventInput,
  fallbackZone: string,
  patch = false,
  endZone?: string | null,
): EventBody {
  checkTimes(input)
  const zone = knownZone(input.timeZone === undefined ? fallbackZone : checkText(input.timeZone, 128))
  const time = (value: string, timeZone = zone) =>
    input.allDay
      ? { date: value, ...(patch && { dateTime: null, timeZone: null }) }
      : { dateTime: instant(value, false), timeZone, ...(patch && { date: null }) }
  return {
    summary: checkText(input.title, 1000).trim(),
    description: storedNotes(checkText(input.description, 20_000, { allowEmpty: true })),
    location: checkText(input.location, 2000, { allowEmpty: true }),
    start: time(input.start),
    end: time(input.end, endZone || zone),
    ...(input.repeat !== undefined && { recurrence: toRecurrence(input.repeat, input, zone) }),
  }
}

export function checkTimes(input: EventInput): void {
  if (!isRecord(input) || typeof input.allDay !== 'boolean') throw refusal('theEventIsInvalid')
  const length = lengthOf(input.start, input.end, input.allDay)
  if (length <= 0 || length > 366 * DAY_MS) throw refusal('setTheEndAfterTheStart')
}

/** The whole list of attendees after an edit. Organizers stay, and guests who stay keep their reply. */
export function guestBody(input: EventInput, existing?: GoogleEvent): EventBody {
  if (input.guests === undefined) return {}
  if (existing?.attendeesOmitted) throw refusal('theFullGuestListIsUnavailableSoItCannot')
  const attendees = existing?.attendees ?? []
  const organizers = attendees.filter(attendee => attendee.organizer)
  const guests = normalizeGuests(input.guests)
    .filter(email => !withAddress(organizers, email))
    .map(email => withAddress(attendees, email) ?? { email, responseStatus: 'needsAction' })
  return { attendees: [...organizers, ...guests] }
}

export const withAddress = (attendees: GoogleEvent['attendees'], email?: string | null) =>
  attendees?.find(attendee => attendee.email?.toLowerCase() === email?.toLowerCase())

/**
 * Unchanged texts are removed from the body: the editor returns the placeholder of a missing title, and
 * formatted notes as plain text.
 */
export function keepStored(body: EventBody, event: GoogleEvent): EventBody {
  const { summary, description, ...others } = body
  const untouched = plainNotes(description ?? '') === plainNotes(event.description ?? '')
  return {
    ...others,
    description: untouched ? event.description : description,
    ...((event.summary || summary !== UNTITLED_EVENT) && { summary }),
  }
}

export type SendUpdates = 'all' | 'none'

/** Google sends mail only when the event has guests or gets some. */
export const sendUpdatesFor = (event: GoogleEvent, input?: EventInput | null): SendUpdates =>
  hasAttendees(event) || input?.guests?.length ? 'all' : 'none'

function knownZone(zone: string): string {
  try {
    return zoneKey(zone)
  } catch {
    throw refusal('checkTheTimeZone')
  }
}
