import { refusal } from '#shared/language/refusal.ts'
import type { Draft } from '#shared/records/draft.ts'
import { SqliteKvRepo } from './kv.ts'
import type { Queryable } from './queryable.ts'

/** Unsaved input of the windows; it survives a crash. */
export class DraftStore {
  private readonly db: Queryable
  private readonly kv: SqliteKvRepo
  /** Drafts written before it belong to no open window. */
  private readonly openedAt = new Date().toISOString()

  constructor(db: Queryable) {
    this.db = db
    this.kv = new SqliteKvRepo(db)
  }

  async list(): Promise<Draft[]> {
    const rows = await this.db.getAll<{ value: string }>(
      "SELECT value FROM kv WHERE key LIKE 'draft:%' ORDER BY key",
    )
    return rows.map(({ value }) => JSON.parse(value))
  }

  /** How many texts an earlier run has left unsaved, without those that the user has been told about. */
  async countLeft(): Promise<number> {
    const row = await this.db.getOptional<{ left: number }>(
      `SELECT count(*) AS left FROM kv
        WHERE key LIKE 'draft:%' AND value ->> 'updatedAt' < ? AND value ->> 'known' IS NULL`,
      [this.openedAt],
    )
    return row?.left ?? 0
  }

  /** The user has been told about the drafts of earlier runs. */
  acknowledge(): Promise<void> {
    return this.db.execute(
      `UPDATE kv SET value = json_set(value, '$.known', json('true'))
        WHERE key LIKE 'draft:%' AND value ->> 'updatedAt' < ?`,
      [this.openedAt],
    )
  }

  /** Keeps the draft's content, a JSON text, or drops the draft when it is null. `known`: see `Draft`. */
  async save(id: string, label: string, content: string | null, known?: true): Promise<void> {
    if (typeof id !== 'string' || !/^[0-9a-f-]{36}$/.test(id)) throw refusal('invalidDraft')
    if (typeof label !== 'string' || !label.trim() || label.length > 300) throw refusal('invalidDraft')
    if (content === null) return this.kv.del(`draft:${id}`)
    if (typeof content !== 'string' || content.length > 5_000_000) throw refusal('invalidDraft')
    JSON.parse(content)
    const draft: Draft = { id, label, content, updatedAt: new Date().toISOString(), known }
    await this.kv.set(`draft:${id}`, JSON.stringify(draft))
  }
}
