import { createHash } from 'node:crypto'
import { type GoogleHttp, hasStatus } from './http.ts'
import { CALENDAR_LIST_PATH, eventPath, pathFor } from './paths.ts'
import type {
  CalendarListQuery,
  EventPatch,
  EventsQuery,
  GoogleCalendarEntry,
  GoogleEvent,
  KeyValueStore,
} from './types.ts'

export const CALENDAR_SUMMARY = '오르바넬'
export const KV_CALENDAR_ID = 'google.calendarId'
export const KV_PLAN_CALENDAR_ID = 'google.planCalendarId'

/** The name of one of the app's calendars in Google, and the key under which its id is stored. */
export interface AppCalendarName {
  summary: string
  key: string
}

export const LEDGER_CALENDAR: AppCalendarName = { summary: CALENDAR_SUMMARY, key: KV_CALENDAR_ID }
export const PLAN_CALENDAR: AppCalendarName = { summary: '오르바넬 계획', key: KV_PLAN_CALENDAR_ID }

/** The number of ids derived for a record's event: a deleted event keeps its id. After the last one, Google chooses. */
const DERIVED_IDS = 4

/** The user has deleted the calendar; the next `ensure` makes it again. */
export class CalendarGone extends Error {}

interface AppCalendarOptions extends AppCalendarName {
  http: GoogleHttp
  kv: KeyValueStore
  /** The zone of a newly created calendar; the account's when absent. */
  timeZone?(): string
  /** The error message when Google no longer has the calendar. */
  vanished: string
}

/** A calendar that the app keeps in the user's account: found or created on first use, forgotten once it is deleted. */
export class AppCalendar {
  private readonly options: AppCalendarOptions
  private cachedId: string | null = null
  private lookup: Promise<string> | null = null

  constructor(options: AppCalendarOptions) {
    this.options = options
  }

  /** The calendar's id. Concurrent callers share one lookup, so that only one calendar is created. */
  ensure(): Promise<string> {
    this.lookup ??= this.findOrCreate().finally(() => {
      this.lookup = null
    })
    return this.lookup
  }

  /** Runs requests for which a 404 means that the calendar is deleted; the next `ensure` then looks for it again. */
  async guard<Answer>(requests: () => Promise<Answer>): Promise<Answer> {
    try {
      return await requests()
    } catch (error) {
      if (!hasStatus(error, 404)) throw error
      // In this order: otherwise an `ensure` in between would cache the stored id again.
      await this.options.kv.del(this.options.key)
      this.cachedId = null
      throw new CalendarGone(this.options.vanished)
    }
  }

  async createEvent(calendarId: string, body: EventPatch): Promise<string> {
    const { http } = this.options
    const event = await this.guard(() => http.request<GoogleEvent>('POST', pathFor(calendarId), { body }))
    return event.id!
  }

  /**
   * Creates a record's event under an id derived from its `key`. If two writers have both searched without
   * finding it, Google refuses the second one, which then updates the first one's event with `patch`.
   */
  async createOnce(calendarId: string, key: string, body: EventPatch, patch = body): Promise<string> {
    for (let attempt = 0; attempt < DERIVED_IDS; attempt++) {
      const id = createHash('sha256').update(`${key} ${attempt}`).digest('hex').slice(0, 32)
      try {
        return await this.createEvent(calendarId, { ...body, id })
      } catch (error) {
        if (!hasStatus(error, 409)) throw error
      }
      if ((await this.changeEvent('PATCH', calendarId, id, patch)) === 'changed') return id
    }
    return this.createEvent(calendarId, body)
  }

  /** The id of the live event that has a private property with this value. */
  async findEvent(calendarId: string, property: string, value: string): Promise<string | null> {
    const query = { privateExtendedProperty: [`${property}=${value}`], maxResults: 1 } satisfies EventsQuery
    const event = await this.guard(() => this.options.http.find(pathFor(calendarId), { query }, isLive))
    return event?.id ?? null
  }

  /** Null when Google doesn't know the event. One that was deleted may come back with the status `cancelled`. */
  async readEvent(calendarId: string, eventId: string): Promise<GoogleEvent | null> {
    try {
      return await this.options.http.request<GoogleEvent>('GET', eventPath(calendarId, eventId))
    } catch (error) {
      if (hasStatus(error, 404, 410)) return null
      throw error
    }
  }

  /** Patches or deletes an event. `not-found`: the event or its whole calendar is missing. */
  async changeEvent(
    method: 'PATCH' | 'DELETE',
    calendarId: string,
    eventId: string,
    body?: EventPatch,
  ): Promise<'changed' | 'deleted' | 'not-found'> {
    try {
      const path = eventPath(calendarId, eventId)
      const event = await this.options.http.request<GoogleEvent | undefined>(method, path, { body })
      return method === 'PATCH' && !isLive(event) ? 'deleted' : 'changed'
    } catch (error) {
      if (hasStatus(error, 404)) return 'not-found'
      if (hasStatus(error, 410)) return 'deleted'
      // Google answers 403 for a deleted event, but also for a rate limit.
      if (hasStatus(error, 403) && !isLive(await this.readEvent(calendarId, eventId))) return 'deleted'
      throw error
    }
  }

  private async findOrCreate(): Promise<string> {
    const { http, kv, key, summary } = this.options
    this.cachedId ??= await kv.get(key)
    if (this.cachedId) return this.cachedId

    const id =
      (await findAccessibleCalendar(http, await listOwnCalendars(http), summary)) ?? (await this.create())
    await kv.set(key, id)
    this.cachedId = id
    return id
  }

  private async create(): Promise<string> {
    const { http, summary, timeZone } = this.options
    const body = { summary, timeZone: timeZone?.() }
    return (await http.request<{ id: string }>('POST', '/calendars', { body })).id
  }
}

export const isLive = (event: GoogleEvent | null | undefined): boolean =>
  !!event && event.status !== 'cancelled'

export function listOwnCalendars(http: GoogleHttp): Promise<GoogleCalendarEntry[]> {
  // The user may have hidden the app's calendars from their list.
  const query = { minAccessRole: 'owner', showHidden: true, maxResults: 250 } satisfies CalendarListQuery
  return http.list(CALENDAR_LIST_PATH, { query })
}

/** The first calendar of that name whose events the grant can read. One that the app didn't create answers 404. */
async function findAccessibleCalendar(
  http: GoogleHttp,
  calendars: GoogleCalendarEntry[],
  summary: string,
): Promise<string | null> {
  for (const calendar of calendars.filter(calendar => calendar.summary === summary)) {
    try {
      await checkCalendar(http, calendar.id!)
      return calendar.id!
    } catch (error) {
      if (!hasStatus(error, 404)) throw error
    }
  }
  return null
}

/** Fails unless the calendar's events can be listed. */
export async function checkCalendar(
  http: GoogleHttp,
  calendarId: string,
  signal?: AbortSignal,
): Promise<void> {
  await http.request('GET', pathFor(calendarId), { query: { maxResults: 1 }, signal })
}
