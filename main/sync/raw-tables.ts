import { Schema } from '@powersync/node'
import { SYNCED_COLUMNS, type SyncedTable, TABLES } from './synced-columns.ts'

/** The sync client creates no tables of its own: it writes downloaded rows into the app's tables. */
export function orvanelSchema(): Schema {
  const schema = new Schema([])
  schema.withRawTables(
    Object.fromEntries(
      TABLES.map(table => [table, { put: putStatement(table), delete: deleteStatement(table) }]),
    ),
  )
  return schema
}

/** An existing row is updated in place, so that a download keeps its device-only columns. */
export function putStatement(table: SyncedTable) {
  const columns = SYNCED_COLUMNS[table]
  return {
    sql: `INSERT INTO ${table} (id, ${columns.join(', ')})
          VALUES (?${', ?'.repeat(columns.length)})
          ON CONFLICT (id) DO UPDATE SET ${columns.map(column => `${column} = excluded.${column}`).join(', ')}`,
    params: ['Id' as const, ...columns.map(Column => ({ Column }))],
  }
}

export const deleteStatement = (table: SyncedTable) => ({
  sql: `DELETE FROM ${table} WHERE id = ?`,
  params: ['Id' as const],
})
