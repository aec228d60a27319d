import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { Session } from '#shared/records/session.ts'

export const NOT_CONNECTED = refusalText('googleCalendarIsNotConnectedYet')

/** The ledger calendar: one event for each completed session. Changes answer false when the event no longer exists. */
export interface CalendarClient {
  ensureCalendar(): Promise<string>
  findEventBySessionId(calendarId: string, sessionId: string): Promise<string | null>
  createEvent(calendarId: string, input: LedgerEventInput): Promise<string>
  updateEventTitle(calendarId: string, eventId: string, title: string): Promise<boolean>
  updateEventText(calendarId: string, eventId: string, text: LedgerEventText): Promise<boolean>
  deleteEvent(calendarId: string, eventId: string): Promise<boolean>
}

export interface LedgerEventInput {
  sessionId: string
  title: string
  description: string
  start: string
  end: string
}

/** Absent fields stay as they are. */
export interface LedgerEventText {
  summary?: string
  description?: string
}

export function toEventInput(
  session: Pick<Session, 'id' | 'workspaceName' | 'log' | 'startedAt' | 'stoppedAt'>,
): LedgerEventInput {
  if (!session.stoppedAt) throw refusal('sessionNotEnded')
  return {
    sessionId: session.id,
    title: session.workspaceName,
    description: session.log ?? '',
    start: session.startedAt,
    end: session.stoppedAt,
  }
}

export const failNotConnected = (): Promise<never> => Promise.reject(new Error(NOT_CONNECTED))

/** The client without a grant: every call fails. */
export class UnconfiguredCalendarClient implements CalendarClient {
  ensureCalendar = failNotConnected
  findEventBySessionId = failNotConnected
  createEvent = failNotConnected
  updateEventTitle = failNotConnected
  updateEventText = failNotConnected
  deleteEvent = failNotConnected
}

/** Lets the ledger keep one client object while the user connects and disconnects. */
export class SwitchableCalendarClient implements CalendarClient {
  private current: CalendarClient

  constructor(current: CalendarClient = new UnconfiguredCalendarClient()) {
    this.current = current
  }

  set(client: CalendarClient): void {
    this.current = client
  }

  ensureCalendar() {
    return this.current.ensureCalendar()
  }

  findEventBySessionId(calendarId: string, sessionId: string) {
    return this.current.findEventBySessionId(calendarId, sessionId)
  }

  createEvent(calendarId: string, input: LedgerEventInput) {
    return this.current.createEvent(calendarId, input)
  }

  updateEventTitle(calendarId: string, eventId: string, title: string) {
    return this.current.updateEventTitle(calendarId, eventId, title)
  }

  updateEventText(calendarId: string, eventId: string, text: LedgerEventText) {
    return this.current.updateEventText(calendarId, eventId, text)
  }

  deleteEvent(calendarId: string, eventId: string) {
    return this.current.deleteEvent(calendarId, eventId)
  }
}
