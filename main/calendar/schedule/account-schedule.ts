import { errorMessage } from '#shared/error-message.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type {
  AttendanceReply,
  CalendarEntry,
  CalendarSource,
  EventInput,
  ScheduleSearchInput,
  SearchBatchResult,
  SearchBatchTarget,
  SearchPage,
  SeriesChange,
} from '#shared/records/calendar.ts'
import { isRecord } from '#shared/records/reading.ts'
import { searchQuery } from './checks.ts'
import type { GoogleScheduleClient } from './client.ts'
import type { AccountCalendar } from './entry.ts'
import { accountId, calendarReference, calendarTarget } from './reference.ts'
import type { ScheduleCalls } from './schedule-api.ts'

type ClientOf = (account: string) => GoogleScheduleClient | Promise<GoogleScheduleClient>

const SEARCHES_AT_ONCE = 3

/** How long a calendar list is cached: a refresh of the page reads it once, and then each calendar's events. */
const LISTING_MS = 60_000

/** Sends each call to the account that its calendar reference names. Answers contain that reference. */
export class AccountSchedule implements ScheduleCalls {
  private readonly clientOf: ClientOf
  private readonly listings = new Map<string, { at: number; calendars: AccountCalendar[] }>()

  constructor(clientOf: ClientOf) {
    this.clientOf = clientOf
  }

  async calendars(id = 'primary'): Promise<CalendarSource[]> {
    const client = await this.clientOf(accountId(id))
    const calendars = await client.calendars()
    this.listings.set(id, { at: Date.now(), calendars })
    return calendars.map(source => ({
      ...source,
      id: calendarReference(id, source.id),
      accountId: id,
      providerId: source.id,
    }))
  }

  async events(reference: string, start: string, end: string, query?: string) {
    const { client, account, calendar } = await this.open(reference)
    const entries = await client.events(calendar, start, end, query, this.listed(account, calendar))
    return entries.map(entry => under(reference, entry))
  }

  async search(reference: string, input: ScheduleSearchInput) {
    const { client, calendar } = await this.open(reference)
    return pageUnder(reference, await client.search(calendar, input))
  }

  /** Searches account by account. A calendar or account that fails gives an error result, and the others continue. */
  async searchBatch(
    targets: SearchBatchTarget[],
    input: ScheduleSearchInput,
    receive: (result: SearchBatchResult) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const searches = checkedSearches(targets, input)
    for (const [account, waiting] of Map.groupBy(searches, search => search.account)) {
      signal.throwIfAborted()
      const run = await this.searcher(account, signal)
      const work = async () => {
        for (let search = waiting.shift(); search && !signal.aborted; search = waiting.shift()) {
          const result = await run(search)
          if (!signal.aborted) receive(result)
        }
      }
      await Promise.all(Array.from({ length: SEARCHES_AT_ONCE }, work))
    }
    signal.throwIfAborted()
  }

  async series(reference: string, id: string) {
    const { client, calendar } = await this.open(reference)
    const { master, repeat } = await client.series(calendar, id)
    return { master: under(reference, master), repeat }
  }

  async respond(reference: string, id: string, etag: string, reply: AttendanceReply) {
    const { client, calendar } = await this.open(reference)
    return under(reference, await client.respond(calendar, id, etag, reply))
  }

  async changeSeries(reference: string, id: string, etag: string, change: SeriesChange) {
    const { client, calendar } = await this.open(reference)
    const master = await client.changeSeries(calendar, id, etag, change)
    return master && under(reference, master)
  }

  async finishSeries(reference: string, id: string, etag: string) {
    const { client, calendar } = await this.open(reference)
    return under(reference, await client.finishSeries(calendar, id, etag))
  }

  async create(reference: string, requestId: string, input: EventInput) {
    const { client, calendar } = await this.open(reference)
    return under(reference, await client.create(calendar, requestId, input))
  }

  async update(reference: string, id: string, etag: string, input: EventInput) {
    const { client, calendar } = await this.open(reference)
    return under(reference, await client.update(calendar, id, etag, input))
  }

  async remove(reference: string, id: string, etag: string) {
    const { client, calendar } = await this.open(reference)
    await client.remove(calendar, id, etag)
  }

  private async open(reference: string) {
    const { account, calendar } = calendarTarget(reference)
    return { client: await this.clientOf(account), account, calendar }
  }

  /** The account's calendars as just listed, if this one was among them. */
  private listed(account: string, calendar: string): AccountCalendar[] | undefined {
    const listing = this.listings.get(account)
    const age = Date.now() - (listing?.at ?? 0)
    const isUsable = age >= 0 && age < LISTING_MS && listing?.calendars.some(({ id }) => id === calendar)
    return isUsable ? listing?.calendars : undefined
  }

  /** Reads the account's calendar list once for all its searches. */
  private async searcher(account: string, signal: AbortSignal): Promise<Searcher> {
    try {
      const client = await this.clientOf(account)
      const calendars = await client.calendars(signal)
      return ({ reference, calendar, input }) =>
        client.search(calendar, input, signal, calendars).then(
          page => ({ calendarId: reference, page: pageUnder(reference, page) }),
          error => failed(reference, error),
        )
    } catch (error) {
      return async ({ reference }) => failed(reference, error)
    }
  }
}

interface Search {
  reference: string
  account: string
  calendar: string
  input: ScheduleSearchInput
}

type Searcher = (search: Search) => Promise<SearchBatchResult>

function checkedSearches(targets: SearchBatchTarget[], input: ScheduleSearchInput): Search[] {
  searchQuery(input)
  if (!Array.isArray(targets) || targets.length > 100) throw refusal('theCalendarInputIsInvalid')
  const seen = new Set<string>()
  return targets.map(target => {
    if (!isRecord(target)) throw refusal('theCalendarInputIsInvalid')
    const { calendarId: reference, pageToken } = target
    const search = { reference, ...calendarTarget(reference), input: { ...input, pageToken } }
    searchQuery(search.input)
    if (seen.has(reference)) throw refusal('duplicateCalendar')
    seen.add(reference)
    return search
  })
}

const failed = (calendarId: string, error: unknown): SearchBatchResult => ({
  calendarId,
  error: errorMessage(error) || refusalText('couldNotReadCalendar'),
})

const under = (calendarId: string, entry: CalendarEntry): CalendarEntry => ({ ...entry, calendarId })

const pageUnder = (reference: string, page: SearchPage): SearchPage => ({
  ...page,
  entries: page.entries.map(entry => under(reference, entry)),
})
