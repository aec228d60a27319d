// Creating, changing and deleting one event or occurrence, and replying to its invitation.
import { errorMessage } from '#shared/error-message.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { AttendanceReply, CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import { isRecord } from '#shared/records/reading.ts'
import { hasStatus } from '../google/http.ts'
import type { GoogleEvent } from '../google/types.ts'
import type { CalendarEvents } from './calendar-events.ts'
import { checkEtag, checkIdentifier, conflict } from './checks.ts'
import { privateProperties, REPLIES, repeats } from './entry.ts'
import { eventBody, guestBody, keepStored, sendUpdatesFor, withAddress } from './event-body.ts'
import { createdId, fingerprint } from './keys.ts'
import type { ReadEvent } from './series-body.ts'

/** Safe to retry: the same request finds the event that it created before. */
export async function createEvent(
  calendar: CalendarEvents,
  request: string,
  input: EventInput,
): Promise<CalendarEntry> {
  const id = createdId(request)
  const body = { ...eventBody(input, calendar.source.timeZone), ...guestBody(input) }
  const extendedProperties = { private: { orvanelCalendarRequest: request } }
  const event = await calendar
    .insert({ ...body, id, extendedProperties }, { sendUpdates: sendUpdatesFor(body) })
    .catch(error => {
      if (hasStatus(error, 409)) return createdBefore(calendar, request, body)
      throw error
    })
  const entry = calendar.entry(event)
  if (!entry) throw refusal('thisEventWasDeletedRefreshTheCalendar')
  return entry
}

async function createdBefore(calendar: CalendarEvents, request: string, body: GoogleEvent) {
  const stored = await calendar.read(createdId(request))
  if (privateProperties(stored).orvanelCalendarRequest !== request) throw conflict()
  const wanted = fingerprint({ ...body, organizer: stored.organizer }, calendar.source)
  if (!calendar.entry(stored) || fingerprint(stored, calendar.source) !== wanted) {
    throw conflict('theExistingEventHasDifferentDetailsRefreshToReview')
  }
  return stored
}

export async function updateEvent(
  calendar: CalendarEvents,
  id: string,
  etag: string,
  input: EventInput,
): Promise<CalendarEntry> {
  const read = await calendar.editable(id, etag)
  if (read.event.recurringEventId && input?.repeat !== undefined) {
    throw refusal('chooseAllEventsOrThisAndFollowingEventsTo')
  }
  return writeEdit(calendar, read, input)
}

export async function writeEdit(
  calendar: CalendarEvents,
  { event, entry }: ReadEvent,
  input: EventInput,
): Promise<CalendarEntry> {
  const fields = eventBody(input, entry.timeZone, true, event.end?.timeZone)
  const body = { ...keepStored(fields, event), ...guestBody(input, event) }
  const saved = await calendar.patch(event, body, sendUpdatesFor(event, input))
  return calendar.savedEntry(saved)
}

/** An event that no longer exists counts as deleted: the answer to an earlier attempt may have been lost. */
export async function removeEvent(calendar: CalendarEvents, id: string, etag: string): Promise<void> {
  try {
    const { event } = await calendar.editable(id, etag)
    await calendar.delete(event, sendUpdatesFor(event))
  } catch (error) {
    if (errorMessage(error) !== refusalText('thisEventWasDeletedRefreshTheCalendar')) throw error
  }
}

export function checkReply(reply: AttendanceReply): void {
  const valid =
    isRecord(reply) &&
    REPLIES.includes(reply.status) &&
    (reply.masterId === undefined) === (reply.masterEtag === undefined)
  if (!valid) throw refusal('checkTheResponseAndItsScope')
}

export async function respondToEvent(
  calendar: CalendarEvents,
  id: string,
  etag: string,
  reply: AttendanceReply,
): Promise<CalendarEntry> {
  const event = await calendar.find(id)
  // Once the series has moved to another hour, Google no longer knows the occurrence by this id.
  if (!event) throw conflict()
  if (!calendar.entry(event)?.canRespond) throw refusal('youCannotRespondToThisEvent')
  if (reply.masterId === undefined && repeats(event)) throw refusal('chooseTheOccurrenceAndResponseScope')
  const target = reply.masterId === undefined ? event : await invitedSeries(calendar, event, reply)

  // Checked before the etags, which an earlier attempt whose answer was lost has changed.
  if (ownAttendee(target)?.responseStatus === reply.status) return calendar.savedEntry(target)
  if (event.etag !== etag || target.etag !== (reply.masterEtag ?? etag)) throw conflict()

  const attendees = [{ email: ownAttendee(target)?.email, responseStatus: reply.status }]
  const answer = await calendar.patch(target, { attendeesOmitted: true, attendees }, 'all')
  const saved = answer.attendeesOmitted ? withAllAttendees(answer, target) : answer
  const entry = calendar.entry(saved)
  if (!entry || ownAttendee(saved)?.responseStatus !== reply.status) {
    throw refusal('couldNotConfirmTheResponseRefreshAndCheckAgain')
  }
  return entry
}

async function invitedSeries(calendar: CalendarEvents, occurrence: GoogleEvent, reply: AttendanceReply) {
  const masterId = checkIdentifier(reply.masterId)
  checkEtag(reply.masterEtag)
  if (occurrence.recurringEventId !== masterId) throw conflict()
  const master = await calendar.read(masterId)
  if (!repeats(master) || !calendar.entry(master)?.canRespond) throw refusal('youCannotRespondToThisSeries')
  return master
}

const ownAttendee = (event: GoogleEvent) => event.attendees?.find(({ self, organizer }) => self && !organizer)

/** Google answers a reply with only the attendee that it changed. */
const withAllAttendees = (answer: GoogleEvent, before: GoogleEvent): GoogleEvent => ({
  ...before,
  ...answer,
  attendeesOmitted: before.attendeesOmitted,
  attendees: before.attendees?.map(known => ({ ...known, ...withAddress(answer.attendees, known.email) })),
})
