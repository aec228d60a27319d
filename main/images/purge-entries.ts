import { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type { PurgeEntry } from '#shared/records/image-store.ts'

const PURGE_KEY = 'image-purge:'

/** The purges that the server hasn't confirmed yet, in the key-value table so that they survive a restart. */
export class PurgeEntries {
  readonly #db: Queryable
  readonly #kv: SqliteKvRepo

  constructor(db: Queryable) {
    this.#db = db
    this.#kv = new SqliteKvRepo(db)
  }

  list(): Promise<PurgeEntry[]> {
    return this.#db.getAll<PurgeEntry>(
      `SELECT substr(key, ?) AS id, value AS seenDeletedAt FROM kv
        WHERE key GLOB '${PURGE_KEY}*' ORDER BY key`,
      [PURGE_KEY.length + 1],
    )
  }

  put({ id, seenDeletedAt }: PurgeEntry): Promise<void> {
    return this.#kv.set(PURGE_KEY + id, seenDeletedAt)
  }

  /** Keeps an entry that has been replaced since it was read. */
  drop({ id, seenDeletedAt }: PurgeEntry): Promise<void> {
    return this.#db.execute('DELETE FROM kv WHERE key = ? AND value = ?', [PURGE_KEY + id, seenDeletedAt])
  }
}
