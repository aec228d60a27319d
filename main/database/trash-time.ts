import type { Queryable } from './queryable.ts'

export const TRASH_DAYS = 30
const DAY_MS = 86_400_000

/** The instant from which the days in the trash count for something deleted at `binned`. */
export type TrashStart = (id: string, binned: string) => string

/** What was deleted before this profile's trash began, at `since`, gets its full time from then. */
export const countedFrom =
  (since: string): TrashStart =>
  (_id, binned) =>
    new Date(Math.max(Date.parse(binned), Date.parse(since))).toISOString()

/** When something is deleted for good whose days count from `start`. */
export const purgeAt = (start: string): string =>
  new Date(Date.parse(start) + TRASH_DAYS * DAY_MS).toISOString()

export const isExpired = (start: string, now: Date): boolean => purgeAt(start) <= now.toISOString()

/**
 * Deletions that had already expired when this device downloaded them, from a device that was off for a month
 * or whose clock is wrong. The user has never seen them in the trash, so their days count from the download.
 */
export class LateTrash {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  /** Finds late deletions among those downloaded since the last call. */
  notice(now: Date): Promise<void> {
    return this.db.transaction(async () => {
      for (const { id, binned } of await this.rows('noticed_at IS NULL')) {
        if (isExpired(binned, now)) {
          await this.db.execute('UPDATE late_trash SET noticed_at = ? WHERE id = ?', [now.toISOString(), id])
        } else await this.db.execute('DELETE FROM late_trash WHERE id = ?', [id])
      }
    })
  }

  /** `usual` applies to whatever came in time. */
  async start(usual: TrashStart): Promise<TrashStart> {
    const late = new Map((await this.rows('noticed_at IS NOT NULL')).map(row => [row.id, row]))
    return (id, binned) => {
      const row = late.get(id)
      return row && Date.parse(row.binned) === Date.parse(binned) ? row.noticedAt : usual(id, binned)
    }
  }

  private rows(condition: string): Promise<{ id: string; binned: string; noticedAt: string }[]> {
    return this.db.getAll(`SELECT id, binned, noticed_at AS noticedAt FROM late_trash WHERE ${condition}`)
  }
}
