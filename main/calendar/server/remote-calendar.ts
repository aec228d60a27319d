import { randomUUID } from 'node:crypto'
import { fetchOrRefuse } from '#main/fetch-or-refuse.ts'
import { isRefusalText, type RefusalName, refusal } from '#shared/language/refusal.ts'
import type {
  AttendanceReply,
  CalendarEntry,
  CalendarSource,
  EventInput,
  PlanBlock,
  PlanRule,
  ScheduleAccount,
  ScheduleSearchInput,
  SearchBatchResult,
  SearchBatchTarget,
  SearchPage,
  SeriesChange,
  SeriesInfo,
} from '#shared/records/calendar.ts'
import { fieldsOf, isRecord } from '#shared/records/reading.ts'
import { queryText } from '../google/http.ts'
import { checkedId } from '../google/paths.ts'
import type { MigrationAccess } from '../manager.ts'
import type { PlanClient, PlanRuleSpec } from '../plan/plan-client.ts'
import type { ScheduleApi } from '../schedule/schedule-api.ts'
import { readSearchResults } from './search-results.ts'

const TIMEOUT_MS = 30_000
/** Quitting waits for the cancellation of a connection, but no longer than ten seconds. */
const CANCEL_MS = 5000

const REFUSALS: Record<number, RefusalName> = {
  401: 'signInToYourOrvanelAccountAgain',
  403: 'reconnectAccessToGoogleEvents',
  410: 'thisAccountIsBeingDeleted',
  412: 'theEventWasChangedElsewhereRefreshAndCheck',
}

export interface ServerCalendarStatus {
  /** The account's calendar work has moved to the server, for good. */
  enabled: boolean
  /** `prepared`: the server holds a grant, and the move waits for its activation. */
  state: 'connected' | 'not-connected' | 'no-credentials' | 'prepared'
  pending: number
  eventsAccess?: boolean
  timeZone?: string
  /** Changes with every grant that the server stores. */
  grantVersion?: string
  /** The error of the last consent. */
  lastError?: string
}

/** An event that this device has written. */
export interface CalendarMapping {
  kind: 'session' | 'item' | 'timebox'
  id: string
  eventId: string
  /** 1 if its row was edited since, and the event not yet. */
  outdated?: 0 | 1
}

export type Migration = MigrationAccess & { events: CalendarMapping[] }
export type CalendarIds = Pick<MigrationAccess, 'ledgerId' | 'planId'>

export interface RemoteCalendarDeps {
  url: string
  /** The Orvanel account's token, requested for every call. */
  accessToken(): Promise<string>
}

interface RequestOptions {
  query?: Record<string, string | undefined>
  body?: unknown
  signal?: AbortSignal
}

/** The calendar routes of the API server. Keeps no state and retries nothing. */
export class RemoteCalendar implements PlanClient, Omit<ScheduleApi, 'connectAccount'> {
  private readonly deps: RemoteCalendarDeps

  constructor(deps: RemoteCalendarDeps) {
    if (!isSafeOrigin(deps.url)) throw refusal('theCalendarServerMustUseHttps')
    this.deps = deps
  }

  /** `timeZone`: the device's, if the server should write in it from now on. */
  status(signal?: AbortSignal, timeZone?: string): Promise<ServerCalendarStatus> {
    return this.request('GET', '/status', { signal, query: { timeZone } })
  }

  /** Answers the address of Google's consent page. */
  connect(timeZone: string, migration?: Migration, eventsAccess = false): Promise<{ url: string }> {
    const body = { timeZone, migration, ...(eventsAccess && { eventsAccess }) }
    return this.request('POST', '/connect', { body })
  }

  async cancelConnect(state: string): Promise<void> {
    const signal = AbortSignal.timeout(CANCEL_MS)
    await this.request('DELETE', '/connect', { body: { state }, signal }, isJson)
  }

  prepareActivation(
    events: CalendarMapping[] = [],
    calendars?: CalendarIds,
    legacyAccessToken?: string,
  ): Promise<ServerCalendarStatus> {
    return this.request('POST', '/prepare-activation', { body: { events, calendars, legacyAccessToken } })
  }

  activate(): Promise<ServerCalendarStatus> {
    return this.request('POST', '/activate', { body: {} })
  }

  accounts(signal?: AbortSignal): Promise<ScheduleAccount[]> {
    return this.request('GET', '/schedule/accounts', { signal }, Array.isArray)
  }

  beginAccount(id?: string): Promise<{ url: string; id: string; grantVersion: string }> {
    return this.request('POST', '/schedule/accounts/connect', { body: { id } })
  }

  async removeAccount(id: string): Promise<void> {
    await this.request('DELETE', '/schedule/accounts', { body: { id } }, isJson)
  }

  calendars(accountId?: string): Promise<CalendarSource[]> {
    return this.request('GET', '/schedule/calendars', { query: { accountId } }, Array.isArray)
  }

  events(calendarId: string, start: string, end: string, query?: string): Promise<CalendarEntry[]> {
    return this.request(
      'GET',
      '/schedule/events',
      { query: { calendarId, start, end, query } },
      Array.isArray,
    )
  }

  search(calendarId: string, { query, start, end, pageToken }: ScheduleSearchInput): Promise<SearchPage> {
    return this.request('GET', '/schedule/search', { query: { calendarId, query, start, end, pageToken } })
  }

  async searchBatch(
    targets: SearchBatchTarget[],
    input: ScheduleSearchInput,
    receive: (result: SearchBatchResult) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const response = await this.response('POST', '/schedule/search-batch', {
      body: { targets, input },
      signal,
    })
    await readSearchResults(response, receive, signal)
  }

  respond(calendarId: string, id: string, etag: string, reply: AttendanceReply): Promise<CalendarEntry> {
    return this.request('PATCH', '/schedule/response', { body: { calendarId, id, etag, reply } })
  }

  series(calendarId: string, id: string): Promise<SeriesInfo> {
    return this.request('GET', '/schedule/series', { query: { calendarId, id } })
  }

  changeSeries(
    calendarId: string,
    id: string,
    etag: string,
    change: SeriesChange,
  ): Promise<CalendarEntry | null> {
    const body = { calendarId, id, etag, change }
    // Null if nothing is left of the series.
    return this.request('PATCH', '/schedule/series', { body }, answer => answer === null || isRecord(answer))
  }

  finishSeries(calendarId: string, id: string, etag: string): Promise<CalendarEntry> {
    return this.request('POST', '/schedule/series', { body: { calendarId, id, etag } })
  }

  create(calendarId: string, requestId: string, input: EventInput): Promise<CalendarEntry> {
    return this.request('POST', '/schedule/events', { body: { calendarId, requestId, input } })
  }

  update(calendarId: string, id: string, etag: string, input: EventInput): Promise<CalendarEntry> {
    return this.request('PATCH', '/schedule/events', { body: { calendarId, id, etag, input } })
  }

  async remove(calendarId: string, id: string, etag: string): Promise<void> {
    await this.request('DELETE', '/schedule/events', { body: { calendarId, id, etag } }, isJson)
  }

  listRules(): Promise<PlanRule[]> {
    return this.request('GET', '/rules', {}, Array.isArray)
  }

  listBlocks(start: string, end: string): Promise<PlanBlock[]> {
    return this.request('GET', '/blocks', { query: { start, end } }, Array.isArray)
  }

  createRule(spec: PlanRuleSpec): Promise<string> {
    return this.request('POST', '/rules', { body: { ...spec, requestId: randomUUID() } }, isJson)
  }

  updateRule(id: string, spec: PlanRuleSpec): Promise<string> {
    return this.request('PATCH', rulePath(id), { body: spec }, isJson)
  }

  async deleteRule(id: string): Promise<void> {
    await this.request('DELETE', rulePath(id), {}, isJson)
  }

  createItemEvent = serverProjects
  updateItemEvent = serverProjects
  deleteItemEvent = serverProjects
  findItemEvent = serverProjects

  /** An answer that `accepts` refuses was sent by a proxy, not by the server. */
  private async request<Answer>(
    method: string,
    path: string,
    options?: RequestOptions,
    accepts: (answer: unknown) => boolean = isRecord,
  ): Promise<Answer> {
    const response = await this.response(method, path, options)
    const answer = await response.json().catch(() => undefined)
    options?.signal?.throwIfAborted()
    if (!accepts(answer)) throw refusal('couldNotReachTheCalendarServer')
    return answer as Answer
  }

  private async response(method: string, path: string, options: RequestOptions = {}): Promise<Response> {
    const { query, body, signal } = options
    signal?.throwIfAborted()
    const address = `${this.deps.url.replace(/\/$/, '')}/calendar${path}${queryText(query)}`
    const response = await fetchOrRefuse('couldNotReachTheCalendarServer', address, {
      method,
      headers: {
        authorization: `Bearer ${await this.deps.accessToken()}`,
        ...(body !== undefined && { 'content-type': 'application/json' }),
      },
      body: JSON.stringify(body),
      signal: AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]),
    })
    if (response.ok) return response
    throw await failureOf(response)
  }
}

/**
 * A 412 or 422 is a refusal that the user has to act on. Its reason is shown if it is one of the app's own
 * messages: an event that was deleted elsewhere needs another action than one that was changed.
 */
async function failureOf(response: Response): Promise<Error> {
  if (response.status === 412 || response.status === 422) {
    const { error } = fieldsOf(await response.json().catch(() => null))
    if (isRefusalText(error)) return new Error(error)
  } else await response.body?.cancel()
  return refusal(REFUSALS[response.status] ?? 'theCalendarServerRequestFailedTryAgainShortly')
}

function isSafeOrigin(address: string): boolean {
  const url = URL.parse(address)
  if (!url || url.username || url.password || /[?#]/.test(address)) return false
  const isLoopback = ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname)
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopback)
}

/** For calls whose answer isn't needed: the server may send any JSON. */
const isJson = (answer: unknown): boolean => answer !== undefined

const rulePath = (id: string) => `/rules/${encodeURIComponent(checkedId(id))}`

const serverProjects = (): Promise<never> => Promise.reject(refusal('serverProjects'))
