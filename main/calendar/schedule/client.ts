import { refusal } from '#shared/language/refusal.ts'
import type {
  AttendanceReply,
  CalendarEntry,
  EventInput,
  ScheduleSearchInput,
  SearchPage,
  SeriesChange,
  SeriesInfo,
} from '#shared/records/calendar.ts'
import { DAY_MS } from '#shared/schedule/days.ts'
import { fromRecurrence } from '#shared/schedule/recurrence.ts'
import type { Fetch } from '../google/addresses.ts'
import { KV_CALENDAR_ID, KV_PLAN_CALENDAR_ID } from '../google/app-calendar.ts'
import { GoogleHttp, hasStatus, type TokenSource } from '../google/http.ts'
import { CALENDAR_LIST_PATH, pathFor } from '../google/paths.ts'
import type {
  CalendarListQuery,
  EventsQuery,
  GoogleCalendarEntry,
  GoogleEvent,
  GooglePage,
  KeyValueStore,
} from '../google/types.ts'
import { CalendarEvents } from './calendar-events.ts'
import { checkEtag, checkIdentifier, checkText, lengthOf, requestId, searchQuery } from './checks.ts'
import { type AccountCalendar, calendarOf, entryOf, repeats } from './entry.ts'
import { checkReply, createEvent, removeEvent, respondToEvent, updateEvent } from './event-writes.ts'
import { changeSeries, checkSeriesChange, finishSplit } from './series-writes.ts'

export interface ScheduleClientDeps {
  auth: TokenSource
  /** Holds the ids of the ledger and plan calendars. */
  kv: Pick<KeyValueStore, 'get'>
  fetch: Fetch
}

/** The calendars of one Google account, under Google's own ids. It caches nothing. */
export class GoogleScheduleClient {
  private readonly http: GoogleHttp
  private readonly kv: ScheduleClientDeps['kv']

  constructor({ auth, kv, fetch }: ScheduleClientDeps) {
    this.http = new GoogleHttp(auth, fetch)
    this.kv = kv
  }

  async calendars(signal?: AbortSignal): Promise<AccountCalendar[]> {
    const [ledger, plan] = await Promise.all([this.kv.get(KV_CALENDAR_ID), this.kv.get(KV_PLAN_CALENDAR_ID)])
    const query = { maxResults: 250 } satisfies CalendarListQuery
    const listed = await this.http.list<GoogleCalendarEntry>(CALENDAR_LIST_PATH, { query, signal })
    return listed.flatMap(calendar => calendarOf(calendar, { ledger, plan }) ?? [])
  }

  /** `known`: the account's calendars, if the caller has just read them. */
  async source(id: string, write = false, known?: AccountCalendar[]): Promise<AccountCalendar> {
    checkIdentifier(id)
    const source = (known ?? (await this.calendars())).find(calendar => calendar.id === id)
    if (!source || (write && !source.writable)) throw refusal('thisCalendarIsNotAccessible')
    return source
  }

  /** Single events and occurrences, by start. */
  async events(
    calendarId: string,
    start: string,
    end: string,
    text?: string,
    known?: AccountCalendar[],
  ): Promise<CalendarEntry[]> {
    const length = lengthOf(start, end, false)
    const q = text === undefined ? undefined : checkText(text, 200).trim()
    if (length <= 0 || length > (q ? 367 : 43) * DAY_MS) {
      throw refusal(q ? 'chooseARangeOfUpTo367Days' : 'chooseARangeOfUpTo43Days')
    }
    const source = await this.source(calendarId, false, known)
    const query = {
      timeMin: start,
      timeMax: end,
      singleEvents: true,
      orderBy: 'startTime',
      maxResults: 2500,
      q,
    } satisfies EventsQuery
    const events = this.http.list<GoogleEvent>(pathFor(calendarId), { query })
    return entriesOf(await events.catch(asInaccessible), source)
  }

  async search(
    calendarId: string,
    input: ScheduleSearchInput,
    signal?: AbortSignal,
    known?: AccountCalendar[],
  ): Promise<SearchPage> {
    const query = searchQuery(input)
    signal?.throwIfAborted()
    const source = await this.source(calendarId, false, known ?? (await this.calendars(signal)))
    const page = this.http.request<GooglePage<GoogleEvent>>('GET', pathFor(calendarId), { query, signal })
    const { items = [], nextPageToken } = await page.catch(asInaccessible)
    return { entries: entriesOf(items, source), ...(nextPageToken && { nextPageToken }) }
  }

  /** `id` is that of an occurrence or a master. */
  async series(calendarId: string, id: string): Promise<SeriesInfo> {
    const calendar = new CalendarEvents(this.http, await this.source(calendarId))
    const event = await calendar.read(id)
    const series = event.recurringEventId ? await calendar.read(event.recurringEventId) : event
    const master = calendar.entry(series)
    // The new series of a split may have only one event, and still has to be opened to finish the split.
    if (!master || !(repeats(series) || master.pendingSplit)) {
      throw refusal('theOriginalRecurringEventWasNotFoundRefreshThe')
    }
    return { master, repeat: fromRecurrence(series.recurrence ?? [], master, master.timeZone) }
  }

  async create(calendarId: string, request: string, input: EventInput): Promise<CalendarEntry> {
    requestId(request)
    return createEvent(await this.writable(calendarId), request, input)
  }

  async update(calendarId: string, id: string, etag: string, input: EventInput): Promise<CalendarEntry> {
    return updateEvent(await this.writable(calendarId), id, etag, input)
  }

  async respond(
    calendarId: string,
    id: string,
    etag: string,
    reply: AttendanceReply,
  ): Promise<CalendarEntry> {
    checkReply(reply)
    checkEtag(etag)
    return respondToEvent(await this.writable(calendarId), id, etag, reply)
  }

  async remove(calendarId: string, id: string, etag: string): Promise<void> {
    await removeEvent(await this.writable(calendarId), id, etag)
  }

  async changeSeries(
    calendarId: string,
    id: string,
    etag: string,
    change: SeriesChange,
  ): Promise<CalendarEntry | null> {
    checkSeriesChange(id, etag, change)
    return changeSeries(await this.writable(calendarId), id, etag, change)
  }

  /** Completes an unfinished split. `id` and `etag` are those of its new series. */
  async finishSeries(calendarId: string, id: string, etag: string): Promise<CalendarEntry> {
    const calendar = await this.writable(calendarId)
    return finishSplit(calendar, await calendar.read(id), checkEtag(etag))
  }

  private async writable(calendarId: string): Promise<CalendarEvents> {
    return new CalendarEvents(this.http, await this.source(calendarId, true))
  }
}

/** Google still lists some calendars whose events it no longer finds. */
function asInaccessible(error: unknown): never {
  throw hasStatus(error, 404) ? refusal('thisCalendarIsNotAccessible') : error
}

const entriesOf = (events: GoogleEvent[], source: AccountCalendar) =>
  events.flatMap(event => entryOf(event, source) ?? [])
