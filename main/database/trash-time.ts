import type { Queryable } from './queryable.ts'

const TRASH_DAYS = 30
const DAY_MS = 86_400_000

/** The instant from which something's days in the trash count, which was thrown away at `binned`. */
export type TrashStart = (id: string, binned: string) => string

/** What lay there before the trash of this profile began, at `since`, gets its full time from then. */
export const countedFrom =
  (since: string): TrashStart =>
  (_id, binned) =>
    new Date(Math.max(Date.parse(binned), Date.parse(since))).toISOString()

/** When something goes for good whose days count from `start`. */
export const purgeAt = (start: string): string =>
  new Date(Date.parse(start) + TRASH_DAYS * DAY_MS).toISOString()

export const isExpired = (start: string, now: Date): boolean => purgeAt(start) <= now.toISOString()

/**
 * What was due on the day on which this device heard of it: it was thrown away by a device that was off for a month, or
 * whose clock is wrong. The user has never seen it in the trash, so its days count from that day.
 */
export class LateTrash {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  /** Looks through what was downloaded into the trash since the last call. */
  notice(since: string, now: Date): Promise<void> {
    const start = countedFrom(since)
    return this.db.transaction(async () => {
      for (const { id, binned } of await this.rows('noticed_at IS NULL')) {
        if (isExpired(start(id, binned), now)) {
          await this.db.execute('UPDATE late_trash SET noticed_at = ? WHERE id = ?', [now.toISOString(), id])
        } else await this.db.execute('DELETE FROM late_trash WHERE id = ?', [id])
      }
    })
  }

  async start(since: string): Promise<TrashStart> {
    const late = new Map((await this.rows('noticed_at IS NOT NULL')).map(row => [row.id, row]))
    const usual = countedFrom(since)
    return (id, binned) => {
      const row = late.get(id)
      return row && Date.parse(row.binned) === Date.parse(binned) ? row.noticedAt : usual(id, binned)
    }
  }

  private rows(condition: string): Promise<{ id: string; binned: string; noticedAt: string }[]> {
    return this.db.getAll(`SELECT id, binned, noticed_at AS noticedAt FROM late_trash WHERE ${condition}`)
  }
}
