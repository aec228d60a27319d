import { googleFetch } from '#main/calendar/google/addresses.ts'
import type { GoogleClient } from '#main/calendar/google/oauth.ts'
import type { CalendarService, MakeCalendarService } from '../cloud/calendar-service.ts'
import type { Call } from '../cloud/http.ts'
import { AccountCalendar, type AccountCalendarDeps } from './account-calendar.ts'
import { answer } from './routes.ts'
import { CALENDAR_SCHEMA } from './schema.ts'

/** The Google service to use: the real one, unless the origin of a stand-in is given. */
export interface ServerGoogle {
  client: GoogleClient
  origin?: string
}

/** The calendar part of the API server, to be passed to `startCloud`. */
export const calendarServer =
  ({ client, origin }: ServerGoogle): MakeCalendarService =>
  store =>
    new CalendarServer({ store, client, fetch: googleFetch(origin) })

class CalendarServer implements CalendarService {
  readonly #deps: AccountCalendarDeps
  readonly #calendars = new Map<string, AccountCalendar>()
  #isStopped = false

  constructor(deps: AccountCalendarDeps) {
    this.#deps = deps
    const { store } = deps
    store.exec(CALENDAR_SCHEMA)
    for (const calendar of this.#listedIn('calendar_accounts')) calendar.activate()
    store.onCommit(() => this.#wake())
  }

  handle(call: Call, accountId: string) {
    return answer(this.#of(accountId), call)
  }

  /** Deletes the account's grants. Its events stay in Google. */
  forget(accountId: string) {
    void this.#calendars.get(accountId)?.stop()
    this.#calendars.delete(accountId)
    for (const table of ['accounts', 'settings', 'changes', 'events']) {
      this.#deps.store.run(`DELETE FROM calendar_${table} WHERE user_id = ?`, accountId)
    }
  }

  async stop() {
    this.#isStopped = true
    await Promise.all([...this.#calendars.values()].map(calendar => calendar.stop()))
  }

  #wake() {
    if (this.#isStopped) return
    for (const calendar of this.#listedIn('calendar_changes')) calendar.writer.wake()
  }

  #listedIn(table: 'calendar_accounts' | 'calendar_changes'): AccountCalendar[] {
    const rows = this.#deps.store.all<{ user_id: string }>(`SELECT DISTINCT user_id FROM ${table}`)
    return rows.map(row => this.#of(row.user_id))
  }

  #of(accountId: string): AccountCalendar {
    const calendar = this.#calendars.get(accountId) ?? new AccountCalendar(accountId, this.#deps)
    this.#calendars.set(accountId, calendar)
    return calendar
  }
}
