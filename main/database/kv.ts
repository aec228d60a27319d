import type { Queryable } from './queryable.ts'

/** Small settings and markers of one database, as texts by key; they never leave the device. */
export class SqliteKvRepo {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  async get(key: string): Promise<string | null> {
    const row = await this.db.getOptional<{ value: string }>('SELECT value FROM kv WHERE key = ?', [key])
    return row?.value ?? null
  }

  set(key: string, value: string): Promise<void> {
    return this.db.execute(
      'INSERT INTO kv (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
      [key, value],
    )
  }

  del(key: string): Promise<void> {
    return this.db.execute('DELETE FROM kv WHERE key = ?', [key])
  }
}
