import { isLive } from '#main/calendar/google/app-calendar.ts'
import { hasStatus } from '#main/calendar/google/http.ts'
import { pathFor } from '#main/calendar/google/paths.ts'
import type { EventsQuery, GoogleEvent } from '#main/calendar/google/types.ts'
import type { Outbox, Source } from './outbox.ts'
import type { WriterClients } from './writer.ts'

/**
 * Lists the events of the ledger and the plan calendar and compares them with the outbox. Events written by
 * devices are taken over without a request for each, and of two events for one source, one is deleted.
 */
export async function audit(outbox: Outbox, { ledger, plan, http, timeZone }: WriterClients) {
  const kept = []
  for (const client of [ledger, plan]) {
    const calendarId = await client.ensureCalendar()
    const query = { maxResults: 2500 } satisfies EventsQuery
    const events = await http.list<GoogleEvent>(pathFor(calendarId), { query }).catch(error => {
      // The user has deleted the calendar; the next write creates a new one.
      if (hasStatus(error, 404)) return []
      throw error
    })
    const sourced = events.flatMap(event => {
      const source = sourceOf(event)
      return source ? { ...source, event } : []
    })
    for (const copies of Map.groupBy(sourced, ({ kind, id }) => `${kind} ${id}`).values()) {
      const knownId = outbox.get(copies[0]!)?.eventId
      const { kind, id, event } = copies.find(copy => copy.event.id === knownId) ?? copies[0]!
      for (const copy of copies) {
        if (copy.event !== event) await ledger.deleteEvent(calendarId, copy.event.id!)
      }
      kept.push({ kind, id, event })
    }
  }
  outbox.found(kept, timeZone)
}

function sourceOf(event: GoogleEvent): Source | undefined {
  if (!isLive(event) || event.recurringEventId) return undefined
  const { orvanelSessionId, orvanelTimeboxId, orvanelItemId } = event.extendedProperties?.private ?? {}
  if (orvanelSessionId) return { kind: 'session', id: orvanelSessionId }
  if (orvanelTimeboxId) return { kind: 'timebox', id: orvanelTimeboxId }
  return orvanelItemId ? { kind: 'item', id: orvanelItemId } : undefined
}
