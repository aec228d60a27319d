// Values for comparing events. Google may return data in another order or form than it was sent.
import { createHash } from 'node:crypto'
import { isText } from '#shared/records/reading.ts'
import { createdEventId } from '#shared/schedule/created-id.ts'
import { isRule, partsOf } from '#shared/schedule/recurrence.ts'
import type { GoogleEvent } from '../google/types.ts'
import { conflict, instant, requestId } from './checks.ts'
import { type AccountCalendar, entryOf } from './entry.ts'

export const createdId = (request: string): string => createdEventId(requestId(request))

export const hash = (value: unknown): string =>
  createHash('sha256').update(JSON.stringify(value)).digest('hex')

/** The canonical name of a zone. Throws for one that doesn't exist. */
export const zoneKey = (zone: string): string =>
  new Intl.DateTimeFormat('en-US', { timeZone: zone }).resolvedOptions().timeZone

export function recurrenceKey(lines?: string[] | null): string {
  const ruleKey = (rule: string) => {
    const parts = partsOf(rule).filter(part => part !== 'INTERVAL=1')
    return `RRULE:${parts.sort().join(';')}`
  }
  const keys = (lines ?? []).map(line => (isRule(line) ? ruleKey(line) : line))
  return keys.sort().join('\n')
}

/** Identifies the times of a series. Unlike the etag, it doesn't change with a guest's reply. */
export const timesKey = ({ start, recurrence }: GoogleEvent): string =>
  hash([start?.date ?? Date.parse(start?.dateTime ?? ''), recurrenceKey(recurrence)])

/** A guest with the organizer's address is left out: Google marks that guest as organizer once the event is saved. */
export function guestKey({ attendees, organizer }: GoogleEvent): string[] {
  const organizerAddress = organizer?.email?.toLowerCase()
  return (attendees ?? [])
    .flatMap(guest => (!guest.organizer && isText(guest.email) ? [guest.email.toLowerCase()] : []))
    .filter(address => address !== organizerAddress)
    .sort()
}

/** A hash of what the user can edit. It is stored on events, so its form must never change. */
export function fingerprint(event: GoogleEvent, calendar: AccountCalendar): string {
  const entry = entryOf(event, calendar)
  if (!entry) throw conflict()
  const { title, location, allDay } = entry
  return hash([
    title,
    event.description ?? '',
    location,
    allDay,
    instant(entry.start, allDay),
    instant(entry.end, allDay),
    allDay ? null : zoneKey(entry.timeZone),
    recurrenceKey(event.recurrence),
    guestKey(event),
  ])
}
