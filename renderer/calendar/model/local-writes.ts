import type { CalendarEntry } from '#shared/records/calendar.ts'
import { key } from '../entries/entry.ts'

interface LocalWrite {
  revision: number
  /** Null for a deleted event. */
  entry: CalendarEntry | null
}

/** The events saved by this page, kept until a read that began afterwards includes them. */
export class LocalWrites {
  revision = 0
  readonly #writes = new Map<string, LocalWrite>()

  /** Records entries by their keys, all under one new revision. */
  record(changes: Iterable<readonly [string, CalendarEntry | null]>): void {
    const revision = ++this.revision
    for (const [id, entry] of changes) this.#writes.set(id, { revision, entry })
  }

  saved(id: string): CalendarEntry | null {
    return this.#writes.get(id)?.entry ?? null
  }

  /** The entries of a read that began at `revision`, updated with the writes since then. */
  layOver(entries: CalendarEntry[], revision: number): CalendarEntry[] {
    const newer = new Map([...this.#writes].filter(([, write]) => write.revision > revision))
    const updated = entries.flatMap(read => {
      const write = newer.get(key(read))
      newer.delete(key(read))
      return write ? (write.entry ?? []) : read
    })
    return [...updated, ...[...newer.values()].flatMap(({ entry }) => entry ?? [])]
  }

  /** Removes the writes that are included in a complete read that began at `revision`. */
  confirm(revision: number, failedCalendars: Set<string>): void {
    for (const [id, write] of this.#writes) {
      const unread = write.entry !== null && failedCalendars.has(write.entry.calendarId)
      if (write.revision <= revision && !unread) this.#writes.delete(id)
    }
  }
}
