import type { calendar_v3 } from '@googleapis/calendar'
import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { type GoogleHttp, hasStatus } from '../google/http.ts'
import { eventPath, pathFor } from '../google/paths.ts'
import type { EventPatch, GoogleEvent } from '../google/types.ts'
import { checkEtag, checkIdentifier, conflict } from './checks.ts'
import { type AccountCalendar, entryOf, repeats } from './entry.ts'
import type { SendUpdates } from './event-body.ts'

type InsertQuery = Pick<
  calendar_v3.Params$Resource$Events$Insert,
  'sendUpdates' | 'conferenceDataVersion' | 'supportsAttachments'
>

/** The requests for single events of one calendar. Each write sends the etag of the version that it changes. */
export class CalendarEvents {
  private readonly http: GoogleHttp
  readonly source: AccountCalendar

  constructor(http: GoogleHttp, source: AccountCalendar) {
    this.http = http
    this.source = source
  }

  entry(event: GoogleEvent): CalendarEntry | null {
    return entryOf(event, this.source)
  }

  /** The entry of an event that was just written; refuses if it has none. */
  savedEntry(event: GoogleEvent): CalendarEntry {
    const entry = this.entry(event)
    if (!entry) throw conflict()
    return entry
  }

  async read(id: string): Promise<GoogleEvent> {
    return this.http.request<GoogleEvent>('GET', this.path(id))
  }

  async find(id: string): Promise<GoogleEvent | null> {
    try {
      return await this.read(id)
    } catch (error) {
      if (isGone(error)) return null
      throw error
    }
  }

  /** Reads a single event or an occurrence. Refuses if it can't be edited or has changed since the caller saw it. */
  async editable(id: string, etag: string): Promise<{ event: GoogleEvent; entry: CalendarEntry }> {
    checkIdentifier(id)
    checkEtag(etag)
    const event = await this.find(id)
    if (!event || event.status === 'cancelled') throw conflict('thisEventWasDeletedRefreshTheCalendar')
    if (event.etag !== etag) throw conflict()
    const entry = this.entry(event)
    if (!entry || entry.readOnly || repeats(event)) throw refusal('thisEventCannotBeEditedHere')
    return { event, entry }
  }

  /** The original starts of a series' occurrences that were deleted individually. */
  async cancelledStarts(master: GoogleEvent, until: Date): Promise<string[]> {
    const query = {
      showDeleted: true,
      timeMax: until.toISOString(),
      maxResults: 2500,
      fields: 'items(status,originalStartTime),nextPageToken',
    }
    const instances = await this.http.list<GoogleEvent>(`${this.path(master.id)}/instances`, { query })
    return instances.flatMap(({ status, originalStartTime }) =>
      status === 'cancelled' ? (originalStartTime?.dateTime ?? originalStartTime?.date ?? []) : [],
    )
  }

  insert(body: GoogleEvent, query: InsertQuery): Promise<GoogleEvent> {
    return this.http.request<GoogleEvent>('POST', pathFor(this.source.id), { body, query })
  }

  patch(event: GoogleEvent, body: EventPatch, sendUpdates: SendUpdates): Promise<GoogleEvent> {
    const options = { body, query: { sendUpdates }, headers: ifMatch(event) }
    return this.http.request<GoogleEvent>('PATCH', this.path(event.id), options).catch(asConflict)
  }

  async delete(event: GoogleEvent, sendUpdates: SendUpdates): Promise<void> {
    const options = { query: { sendUpdates }, headers: ifMatch(event) }
    await this.http.request('DELETE', this.path(event.id), options).catch(error => {
      if (!isGone(error)) asConflict(error)
    })
  }

  private path(id: unknown): string {
    return eventPath(this.source.id, checkIdentifier(id))
  }
}

/** The event was changed or deleted between our read and our write. */
function asConflict(error: unknown): never {
  if (isGone(error)) throw conflict('thisEventWasDeletedRefreshTheCalendar')
  throw hasStatus(error, 412) ? conflict() : error
}

const isGone = (error: unknown) => hasStatus(error, 404, 410)

const ifMatch = (event: GoogleEvent) => ({ 'If-Match': checkEtag(event.etag) })
