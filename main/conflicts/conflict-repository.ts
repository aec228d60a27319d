import type { Queryable } from '#main/database/queryable.ts'
import { SYNCED_COLUMNS } from '#main/sync/synced-columns.ts'
import type { Conflict } from '#shared/records/conflict.ts'
import { parseJson } from '#shared/records/reading.ts'

/** The conflicts that the server recorded; this device writes only `resolved_at`. */
export class SqliteConflictRepo {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  async listOpen(): Promise<Conflict[]> {
    const rows = await this.db.getAll<ConflictRow>(
      'SELECT * FROM conflicts WHERE resolved_at IS NULL ORDER BY created_at, id',
    )
    return rows.map(toConflict)
  }

  /** The conflict, open or not. */
  async get(id: string): Promise<Conflict | null> {
    const row = await this.db.getOptional<ConflictRow>('SELECT * FROM conflicts WHERE id = ?', [id])
    return row && toConflict(row)
  }

  /** The rows in conflict as this device stores them, deleted ones included, by the id of the conflict. */
  async storedRows(conflicts: Conflict[]): Promise<Map<string, Record<string, unknown> | undefined>> {
    const stored = new Map<string, Record<string, unknown> | undefined>()
    for (const [table, own] of Map.groupBy(conflicts, ({ tableName }) => tableName)) {
      // The name becomes part of the SQL text, and another version of the app may have more tables.
      if (!Object.hasOwn(SYNCED_COLUMNS, table)) continue
      const rows = await this.db.getAll<Record<string, unknown>>(
        `SELECT * FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`,
        [JSON.stringify(own.map(({ rowId }) => rowId))],
      )
      const byId = new Map(rows.map(row => [row.id, row]))
      for (const { id, rowId } of own) stored.set(id, byId.get(rowId))
    }
    return stored
  }

  /** Resolves the open conflicts that concern only these columns, each given as `table.column`. */
  resolveOver(columns: readonly string[], at: string): Promise<void> {
    return this.db.execute(
      `UPDATE conflicts SET resolved_at = ?
        WHERE resolved_at IS NULL AND json_valid(fields) AND json_array_length(fields) > 0
          AND NOT EXISTS (SELECT 1 FROM json_each(fields)
                           WHERE table_name || '.' || value NOT IN (SELECT value FROM json_each(?)))`,
      [at, JSON.stringify(columns)],
    )
  }

  resolve(id: string, at: string): Promise<void> {
    return this.db.execute('UPDATE conflicts SET resolved_at = ? WHERE id = ?', [at, id])
  }
}

interface ConflictRow {
  id: string
  table_name: string
  row_id: string
  device_id: string
  fields: string | null
  theirs: string | null
  mine: string | null
  created_at: string
  resolved_at: string | null
}

/** Never fails: a conflict with a damaged column must still be shown and resolved. */
function toConflict(row: ConflictRow): Conflict {
  const fields = parseJson(row.fields)
  return {
    id: row.id,
    tableName: row.table_name,
    rowId: row.row_id,
    deviceId: row.device_id,
    fields: Array.isArray(fields) ? fields.filter(field => typeof field === 'string') : [],
    theirs: scrub(parseJson(row.theirs)),
    mine: scrub(parseJson(row.mine)) ?? {},
    createdAt: row.created_at,
    resolvedAt: row.resolved_at,
  }
}

/** The row without its user id; null for anything but an object. */
function scrub(row: unknown): Record<string, unknown> | null {
  if (typeof row !== 'object' || row === null) return null
  const { user_id: _owner, ...rest } = row as Record<string, unknown>
  return rest
}
