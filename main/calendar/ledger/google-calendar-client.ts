import { refusalText } from '#shared/language/refusal.ts'
import type { Fetch } from '../google/addresses.ts'
import { AppCalendar, checkCalendar, LEDGER_CALENDAR } from '../google/app-calendar.ts'
import { GoogleHttp, type TokenSource } from '../google/http.ts'
import type { GoogleEvent, KeyValueStore } from '../google/types.ts'
import type { CalendarClient, LedgerEventInput, LedgerEventText } from './calendar-client.ts'

export interface GoogleCalendarClientDeps {
  auth: TokenSource
  kv: KeyValueStore
  fetch: Fetch
}

/** The ledger calendar in Google. */
export class GoogleCalendarClient implements CalendarClient {
  private readonly http: GoogleHttp
  private readonly calendar: AppCalendar

  constructor({ auth, kv, fetch }: GoogleCalendarClientDeps) {
    this.http = new GoogleHttp(auth, fetch)
    this.calendar = new AppCalendar({
      ...LEDGER_CALENDAR,
      http: this.http,
      kv,
      vanished: refusalText('ledgerCalendarVanished'),
    })
  }

  ensureCalendar(): Promise<string> {
    return this.calendar.ensure()
  }

  findEventBySessionId(calendarId: string, sessionId: string): Promise<string | null> {
    return this.calendar.findEvent(calendarId, 'orvanelSessionId', sessionId)
  }

  createEvent(calendarId: string, input: LedgerEventInput): Promise<string> {
    return this.calendar.createOnce(calendarId, input.sessionId, toGoogleEvent(input))
  }

  updateEventTitle(calendarId: string, eventId: string, title: string): Promise<boolean> {
    return this.updateEventText(calendarId, eventId, { summary: title })
  }

  updateEventText(calendarId: string, eventId: string, text: LedgerEventText): Promise<boolean> {
    return this.change('PATCH', calendarId, eventId, text)
  }

  deleteEvent(calendarId: string, eventId: string): Promise<boolean> {
    return this.change('DELETE', calendarId, eventId)
  }

  readEvent(calendarId: string, eventId: string): Promise<GoogleEvent | null> {
    return this.calendar.readEvent(calendarId, eventId)
  }

  private async change(
    method: 'PATCH' | 'DELETE',
    calendarId: string,
    eventId: string,
    text?: LedgerEventText,
  ): Promise<boolean> {
    const outcome = await this.calendar.changeEvent(method, calendarId, eventId, text)
    if (outcome === 'not-found') await this.calendar.guard(() => checkCalendar(this.http, calendarId))
    return outcome === 'changed'
  }
}

export const toGoogleEvent = (input: LedgerEventInput): GoogleEvent => ({
  summary: input.title,
  description: input.description,
  start: { dateTime: input.start },
  end: { dateTime: input.end },
  extendedProperties: { private: { orvanelSessionId: input.sessionId } },
})
