import { randomUUID } from 'node:crypto'
import type { CalendarEntry, EventInput, SeriesChange } from '#shared/records/calendar.ts'
import { isLive } from '../google/app-calendar.ts'
import { GoogleHttp, hasStatus } from '../google/http.ts'
import { eventPath } from '../google/paths.ts'
import type { GoogleEvent } from '../google/types.ts'
import { GoogleScheduleClient, type ScheduleClientDeps } from '../schedule/client.ts'
import { createdId } from '../schedule/keys.ts'
import { checkEqual } from './steps.ts'

/** Creates, reads and changes the series of the self-test, and remembers each one so that it can be deleted. */
export class TestSeries {
  readonly client: GoogleScheduleClient
  readonly calendarId: string
  /** Added before the request is sent, since its answer may be lost. */
  readonly created = new Set<string>()
  private readonly http: GoogleHttp

  constructor(deps: ScheduleClientDeps, calendarId: string) {
    this.client = new GoogleScheduleClient(deps)
    this.http = new GoogleHttp(deps.auth, deps.fetch)
    this.calendarId = calendarId
  }

  async create(input: EventInput, request = randomUUID()): Promise<string> {
    this.created.add(createdId(request))
    return (await this.client.create(this.calendarId, request, input)).id
  }

  /** The occurrences in March 2026 as the calendar screen reads them; there must be `count` of them. */
  async entries(seriesId: string, count: number): Promise<CalendarEntry[]> {
    const all = await this.client.events(this.calendarId, '2026-03-01T00:00:00Z', '2026-04-06T00:00:00Z')
    const entries = all.filter(entry => entry.seriesId === seriesId)
    checkEqual(entries.length, count)
    return entries
  }

  /** The starts of the occurrences that Google lists, in order: days, or instants in UTC. */
  async starts(seriesId: string): Promise<string[]> {
    const path = `${eventPath(this.calendarId, seriesId)}/instances`
    const instances = await this.http.list<GoogleEvent>(path, { query: { maxResults: 1000 } })
    return instances
      .filter(isLive)
      .map(({ start }) => start?.date ?? new Date(start?.dateTime ?? '').toISOString())
      .sort()
  }

  /** Answers a function that sends the change; calling it again is a retry of the same request. */
  async prepareChange(occurrence: CalendarEntry, scope: SeriesChange['scope'], input: EventInput | null) {
    const { master } = await this.client.series(this.calendarId, occurrence.id)
    const change = { scope, requestId: randomUUID(), masterId: master.id, masterEtag: master.etag, input }
    if (scope === 'following' && input) this.created.add(createdId(change.requestId))
    return () => this.client.changeSeries(this.calendarId, occurrence.id, occurrence.etag, change)
  }

  async delete(seriesId: string): Promise<void> {
    const path = eventPath(this.calendarId, seriesId)
    try {
      const event = await this.http.request<GoogleEvent>('GET', path)
      if (!isLive(event)) return
      const options = { headers: { 'if-match': event.etag ?? '' }, query: { sendUpdates: 'none' } }
      await this.http.request('DELETE', path, options)
    } catch (error) {
      if (!hasStatus(error, 404, 410)) throw error
    }
  }
}
