import type { Calendar, Calendars, NewCalendar, Role } from './calendars.ts'
import { checkedEvent, type EventPatch, type GoogleEvent, merged } from './event-fields.ts'
import { type Events, isLive } from './events.ts'
import { instantIn } from './times.ts'

/**
 * Changes in a Google account that the app doesn't make. Events are checked as in the API, but permissions
 * aren't, and every field can be set: `organizer` makes an invitation.
 */
export class GoogleAccount {
  /** Also the id of the primary calendar. */
  readonly email: string
  readonly #calendars: Calendars
  readonly #events: Events

  constructor(email: string, calendars: Calendars, events: Events) {
    this.email = email
    this.#calendars = calendars
    this.#events = events
  }

  calendars(): Calendar[] {
    return this.#calendars.list(this.email)
  }

  calendarNamed(summary: string): Calendar | undefined {
    return this.calendars().find(calendar => calendar.summary === summary)
  }

  addCalendar(calendar: NewCalendar): Calendar {
    return this.#calendars.add(this.email, { selected: true, ...calendar })
  }

  deleteCalendar(id: string) {
    this.#calendars.delete(this.#calendar(id).id)
  }

  /** Adds the calendar to an account's list, or changes that account's role. */
  share(id: string, email: string, accessRole: Role) {
    this.#calendars.share(id, email, { accessRole, selected: true })
  }

  /** The single events, masters and changed instances that are not deleted, oldest first. */
  events(calendarId: string): GoogleEvent[] {
    const always = { from: Number.NEGATIVE_INFINITY, to: Number.POSITIVE_INFINITY }
    return this.#events.unexpanded(this.#calendar(calendarId), always).filter(isLive)
  }

  /** The single events and instances between two instants, by their starts. */
  instances(calendarId: string, timeMin: string, timeMax: string): GoogleEvent[] {
    const calendar = this.#calendar(calendarId)
    const startOf = (event: GoogleEvent) => instantIn(event.start!, calendar.timeZone)
    return this.#events
      .expanded(calendar, { from: Date.parse(timeMin), to: Date.parse(timeMax) })
      .sort((a, b) => startOf(a) - startOf(b))
  }

  event(calendarId: string, id: string): GoogleEvent {
    return this.#events.get(this.#calendar(calendarId), id)
  }

  insert(calendarId: string, event: EventPatch): GoogleEvent {
    return this.#events.insert(this.#calendar(calendarId), event)
  }

  patch(calendarId: string, id: string, fields: EventPatch): GoogleEvent {
    const calendar = this.#calendar(calendarId)
    return this.#events.save(calendar, checkedEvent(merged(this.event(calendarId, id), fields), calendar))
  }

  delete(calendarId: string, id: string) {
    this.#events.delete(this.#calendar(calendarId), this.event(calendarId, id))
  }

  #calendar(id: string): Calendar {
    return this.#calendars.get(this.email, id)
  }
}
