import { randomBytes } from 'node:crypto'
import type { Calendar } from './calendars.ts'
import { invalid, notFound, refused } from './errors.ts'
import { checkedEvent, type EventPatch, type GoogleEvent, merged } from './event-fields.ts'
import { instanceById, instancesOf } from './instances.ts'
import type { GoogleStore } from './store.ts'
import { instantIn } from './times.ts'

export interface EventFilter {
  /** Includes events that end after `from` and begin before `to`. */
  from: number
  to: number
  properties?: [name: string, value: string][]
  words?: string[]
  /** Only the instances of this series. */
  masterId?: string
  /** Also includes instances that were deleted individually. */
  withDeleted?: boolean
}

/** The events of all calendars: single events, masters of series, and their exceptions. */
export class Events {
  readonly #store: GoogleStore
  #version = 0

  constructor(store: GoogleStore) {
    this.#store = store
  }

  /** Finds deleted events and instances of a series as well. */
  get(calendar: Calendar, id: string): GoogleEvent {
    const stored = this.#stored(calendar, id)
    if (stored) return stored
    const master = this.#stored(calendar, id.slice(0, id.lastIndexOf('_')))
    const instance = master && instanceById(master, id, calendar.timeZone)
    if (!instance) throw notFound()
    return instance
  }

  insert(calendar: Calendar, fields: EventPatch): GoogleEvent {
    const id = fields.id ?? randomBytes(13).toString('hex')
    if (typeof id !== 'string' || !/^[a-v0-9]{5,1024}$/.test(id)) throw invalid('Invalid resource id value.')
    const defaults = {
      kind: 'calendar#event',
      status: 'confirmed',
      eventType: 'default',
      created: new Date().toISOString(),
      organizer: { email: calendar.id },
      reminders: { useDefault: true },
    }
    const event = checkedEvent(merged(defaults, { ...fields, id }), calendar)
    if (this.#stored(calendar, id))
      throw refused(409, 'duplicate', 'The requested identifier already exists.')
    return this.save(calendar, event)
  }

  /** Stores a checked event with a new etag. An instance thereby becomes an exception. */
  save(calendar: Calendar, checked: GoogleEvent): GoogleEvent {
    this.#version = Math.max(this.#version + 1, Date.now() * 1000)
    const event = { ...checked, etag: `"${this.#version}"`, updated: new Date().toISOString() }
    this.#store.transaction(() => {
      this.#store.run(
        `INSERT INTO events VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO UPDATE
            SET starts_at = excluded.starts_at, ends_at = excluded.ends_at, event = excluded.event`,
        calendar.id,
        event.id!,
        event.recurringEventId ?? null,
        instantIn(event.start!, calendar.timeZone),
        event.recurrence ? null : instantIn(event.end!, calendar.timeZone),
        JSON.stringify(event),
      )
      for (const id of this.#exceptionIds(calendar, event.id!)) {
        if (isLive(event) && instanceById(event, id, calendar.timeZone)) continue
        this.#store.run('DELETE FROM events WHERE calendar_id = ? AND id = ?', calendar.id, id)
      }
    })
    return event
  }

  delete(calendar: Calendar, event: GoogleEvent) {
    this.save(calendar, { ...event, status: 'cancelled' })
  }

  /** Single events, masters, changed instances and cancelled instances. */
  unexpanded(calendar: Calendar, filter: EventFilter): GoogleEvent[] {
    return this.#candidates(calendar, filter).filter(event => {
      if (!isLive(event)) return Boolean(event.recurringEventId)
      return !event.recurrence || this.#instances(calendar, event, filter, 1, new Set()).length > 0
    })
  }

  /** Single events and instances; of each series at least the first `limit`. */
  expanded(calendar: Calendar, filter: EventFilter, limit = Number.POSITIVE_INFINITY): GoogleEvent[] {
    return this.#candidates(calendar, filter)
      .filter(event => isLive(event) || (filter.withDeleted && event.recurringEventId))
      .flatMap(event =>
        event.recurrence
          ? this.#instances(calendar, event, filter, limit, new Set(this.#exceptionIds(calendar, event.id!)))
          : event,
      )
  }

  #instances(
    calendar: Calendar,
    master: GoogleEvent,
    filter: EventFilter,
    limit: number,
    except: Set<string>,
  ) {
    const zone = calendar.timeZone
    return instancesOf(master, zone, filter.from, filter.to, limit + except.size).filter(
      ({ id, start, end }) =>
        !except.has(id!) && instantIn(end!, zone) > filter.from && instantIn(start!, zone) < filter.to,
    )
  }

  #candidates(calendar: Calendar, filter: EventFilter): GoogleEvent[] {
    const { from, to, properties = [], words = [], masterId = null } = filter
    const rows = this.#store.all<{ event: string }>(
      `SELECT event FROM events
        WHERE calendar_id = ? AND (ends_at IS NULL OR (ends_at > ? AND starts_at < ?))
          AND (? IS NULL OR ? IN (id, master_id)) AND instr(event, ?) ORDER BY rowid`,
      calendar.id,
      from,
      to,
      masterId,
      masterId,
      // Avoids parsing thousands of events to find one.
      JSON.stringify(properties[0]?.[1] ?? 'id'),
    )
    return rows
      .map((row): GoogleEvent => JSON.parse(row.event))
      .filter(event =>
        properties.every(([name, value]) => event.extendedProperties?.private?.[name] === value),
      )
      .filter(event => words.every(word => searchedText(event).includes(word.toLowerCase())))
  }

  #stored(calendar: Calendar, id: string): GoogleEvent | undefined {
    const row = this.#store.get('SELECT event FROM events WHERE calendar_id = ? AND id = ?', calendar.id, id)
    return row && JSON.parse(String(row.event))
  }

  #exceptionIds(calendar: Calendar, masterId: string): string[] {
    return this.#store
      .all<{ id: string }>(
        'SELECT id FROM events WHERE calendar_id = ? AND master_id = ?',
        calendar.id,
        masterId,
      )
      .map(row => row.id)
  }
}

export const isLive = (event: GoogleEvent) => event.status !== 'cancelled'

function searchedText({ summary, description, location, organizer, attendees }: GoogleEvent): string {
  const people = [organizer, ...(attendees ?? [])].flatMap(person => [person?.displayName, person?.email])
  return [summary, description, location, ...people].join('\n').toLowerCase()
}
