import type { CalendarMapping } from '#main/calendar/server/remote-calendar.ts'
import type { Store, Value } from '../cloud/store.ts'
import { type Kind, TABLE_OF_KIND } from './schema.ts'
import type { Owner } from './settings.ts'
import { isRunning, wantedEvent } from './wanted.ts'

/** A session, a task or a timebox. */
export interface Source {
  kind: Kind
  id: string
}

/** A source and its event; `wanted` and `written` are JSON. */
export interface Entry extends Source {
  eventId: string | null
  wanted: string | null
  written: string | null
}

const NO_EVENT = 'null'
const ENTRY = 'SELECT kind, id, event_id AS eventId, wanted, written FROM calendar_events'
const ONE = 'user_id = ? AND google = ? AND kind = ? AND id = ?'
const OWED = 'user_id = ? AND google = ? AND owed_since IS NOT NULL'

/**
 * One account's events, and which of them the server still has to write. An upload causes work only for the
 * rows that it changed.
 */
export class Outbox {
  readonly #store: Store
  readonly #owner: Owner

  constructor(store: Store, owner: Owner) {
    this.#store = store
    this.#owner = owner
  }

  /** Whether the account's calendar has moved to the server. */
  get isOpen(): boolean {
    return (
      this.#store.get('SELECT 1 FROM calendar_accounts WHERE user_id = ?', this.#owner.userId) !== undefined
    )
  }

  /** Follows the account's uploads from now on. All rows are compared once, and again after a change of Google. */
  open() {
    const { userId, google } = this.#owner
    this.#store.transaction(() => {
      const isNew = this.#store.run(
        `INSERT INTO calendar_accounts VALUES (?, ?)
         ON CONFLICT DO UPDATE SET google = excluded.google WHERE google <> excluded.google`,
        userId,
        google,
      )
      if (!isNew) return
      this.#store.run(
        `INSERT OR IGNORE INTO calendar_changes SELECT user_id, kind, id FROM calendar_events
          WHERE user_id = ? AND google = ? AND wanted IS NOT NULL`,
        userId,
        google,
      )
      for (const [kind, table] of Object.entries(TABLE_OF_KIND)) {
        this.#store.run(
          `INSERT OR IGNORE INTO calendar_changes SELECT user_id, ?, id FROM ${table} WHERE user_id = ?`,
          kind,
          userId,
        )
      }
    })
  }

  /** Stores the events that a device has written. Each that isn't outdated counts as up to date until its row changes. */
  takeOver(mappings: CalendarMapping[]) {
    this.#store.transaction(() => {
      for (const mapping of mappings) {
        this.#store.run(
          `INSERT INTO calendar_events (user_id, google, kind, id, event_id, wanted) VALUES (?, ?, ?, ?, ?, ?)
           ON CONFLICT DO UPDATE SET event_id = excluded.event_id, wanted = excluded.wanted`,
          ...this.#key(mapping),
          mapping.eventId,
          // Differs from what any row wants, so `collect` marks the event.
          mapping.outdated ? '' : null,
        )
      }
    })
  }

  /** Marks events to be written, for the rows uploaded since the last call that change what an event shows. */
  collect() {
    const { userId } = this.#owner
    if (!this.#store.get('SELECT 1 FROM calendar_changes WHERE user_id = ?', userId)) return
    this.#store.transaction(() => {
      // A timebox shows its task's title and vesk.
      this.#store.run(
        `INSERT OR IGNORE INTO calendar_changes
         SELECT block.user_id, 'timebox', block.id
           FROM calendar_changes AS change CROSS JOIN task_timeboxes AS block INDEXED BY task_timeboxes_item
          WHERE change.user_id = ? AND change.kind = 'item'
            AND block.user_id = change.user_id AND block.item_id = change.id`,
        userId,
      )
      const changed = this.#store.all<Source>(
        'DELETE FROM calendar_changes WHERE user_id = ? RETURNING kind, id',
        userId,
      )
      for (const source of changed) {
        if (source.kind === 'session' && isRunning(this.#store, userId, source.id)) continue
        const entry = this.get(source)
        const wanted = JSON.stringify(wantedEvent(this.#store, userId, source.kind, source.id) ?? null)
        const isTakenOver = entry && entry.wanted === null && wanted !== NO_EVENT
        if (isTakenOver) this.#update(source, 'wanted = ?, written = ?', wanted, wanted)
        else if (wanted !== (entry ? entry.wanted : NO_EVENT)) this.#owe(source, wanted)
      }
    })
  }

  pendingCount(): number {
    this.collect()
    const { userId, google } = this.#owner
    return Number(
      this.#store.get(`SELECT count(*) AS n FROM calendar_events WHERE ${OWED}`, userId, google)?.n,
    )
  }

  /** The latest change comes first, so that it never waits for a backlog or for an event that Google refuses. */
  next(): Entry | undefined {
    this.collect()
    const { userId, google } = this.#owner
    return this.#store.get(
      `${ENTRY} WHERE ${OWED} ORDER BY failures, owed_since DESC LIMIT 1`,
      userId,
      google,
    )
  }

  get(source: Source): Entry | undefined {
    return this.#store.get(`${ENTRY} WHERE ${ONE}`, ...this.#key(source))
  }

  /**
   * Called before a write, whose answer may be lost: the fields that it changes are unknown from now on, and
   * the id of an event to be deleted is looked up again. The attempt counts as failed until it is settled.
   */
  begin(entry: Entry) {
    const eventId = entry.wanted === NO_EVENT ? null : entry.eventId
    const wanted = JSON.parse(entry.wanted!)
    const written = JSON.parse(entry.written ?? NO_EVENT)
    const unchanged = written && Object.entries(written).filter(([field, value]) => wanted?.[field] === value)
    const known = unchanged && JSON.stringify(Object.fromEntries(unchanged))
    this.#update(entry, 'written = ?, event_id = ?, failures = failures + 1', known, eventId)
  }

  forgetEvent(source: Source) {
    this.#update(source, 'event_id = NULL')
  }

  /** Called after a write. If the row has changed meanwhile, the event stays marked. */
  settle(entry: Entry, eventId: string | null) {
    const { wanted } = entry
    const change = 'event_id = ?, written = ?, failures = 0, owed_since = iif(wanted = ?, NULL, owed_since)'
    this.#update(entry, change, eventId, wanted, wanted)
    if (wanted === NO_EVENT) {
      this.#store.run(`DELETE FROM calendar_events WHERE ${ONE} AND owed_since IS NULL`, ...this.#key(entry))
    }
  }

  #owe(source: Source, wanted: string) {
    this.#store.run(
      `INSERT INTO calendar_events (user_id, google, kind, id, wanted, owed_since) VALUES (?, ?, ?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET wanted = excluded.wanted, owed_since = excluded.owed_since, failures = 0`,
      ...this.#key(source),
      wanted,
      Date.now(),
    )
  }

  #update(source: Source, change: string, ...values: Value[]) {
    this.#store.run(`UPDATE calendar_events SET ${change} WHERE ${ONE}`, ...values, ...this.#key(source))
  }

  #key({ kind, id }: Source) {
    return [this.#owner.userId, this.#owner.google, kind, id]
  }
}
