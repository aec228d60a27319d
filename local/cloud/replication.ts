import { crc32 } from 'node:zlib'
import { type PlannerTable, STREAM_OF_TABLE } from './schema.ts'
import type { Store } from './store.ts'

export interface Bucket {
  name: string
  last_op_id: number
  count: number
  checksum: number
}

export const bucketName = (stream: string, userId: string) => `1#${stream}|0["${userId}"]`

/**
 * Turns rows committed since the last call into the operations that devices download. Only the newest operation of a
 * row keeps its data. Of older ones only the checksums remain, so that devices that have them needn't start over.
 */
export function replicate(store: Store) {
  const changed = store.all<{ user_id: string; table_name: PlannerTable; row_id: string }>(
    'SELECT user_id, table_name, row_id FROM changed_rows ORDER BY rowid',
  )
  if (!changed.length) return

  store.transaction(() => {
    for (const { user_id, table_name, row_id } of changed) {
      const stream = STREAM_OF_TABLE[table_name]
      const bucket = bucketName(stream, user_id)
      const known = store.run(
        `UPDATE operations SET op = 'MOVE', table_name = NULL, row_id = NULL, data = NULL
          WHERE row_id = ? AND bucket = ? AND table_name = ?`,
        row_id,
        bucket,
        table_name,
      )
      const row = store.get(`SELECT * FROM ${table_name} WHERE user_id = ? AND id = ?`, user_id, row_id)
      if (!row && !known) continue

      const op = row ? 'PUT' : 'REMOVE'
      const data = row ? JSON.stringify(row) : null
      const checksum = crc32(`${op}/${table_name}/${row_id}/${data}`)
      store.run(
        'INSERT INTO operations (bucket, op, table_name, row_id, checksum, data) VALUES (?, ?, ?, ?, ?, ?)',
        bucket,
        op,
        table_name,
        row_id,
        checksum,
        data,
      )
      store.run(
        `INSERT INTO buckets (name, user_id, stream, last_op_id, count, checksum)
         VALUES (?, ?, ?, last_insert_rowid(), 1, ?)
         ON CONFLICT (name) DO UPDATE SET last_op_id = excluded.last_op_id,
           count = count + 1, checksum = (checksum + excluded.checksum) % 4294967296`,
        bucket,
        user_id,
        stream,
        checksum,
      )
    }
    store.run('DELETE FROM changed_rows')
  })
}
