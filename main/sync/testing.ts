import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { LockContext, PowerSyncDatabase } from '@powersync/node'
import { getPowerSyncExtensionFilename } from '@powersync/node/worker.js'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { openAccountDatabase } from './open-account-database.ts'
import { orvanelSchema } from './raw-tables.ts'

/** The files that an account's database needs, taken from the sources. */
export const syncFiles = {
  workerFile: new URL('./sync-worker.ts', import.meta.url),
  extensionPath: join(
    fileURLToPath(import.meta.resolve('@powersync/node')),
    '..',
    getPowerSyncExtensionFilename(),
  ),
}

/** An account's database for a test: in a temporary folder, or in the file given; `end` closes and removes it. */
export async function openTestAccount(file?: string) {
  const folder = file ? null : tempFolder()
  const path = file ?? join(folder!.path, 'orvanel.sqlite')
  const opened = await openAccountDatabase({ file: path, ...syncFiles })
  const end = async () => {
    await opened.db.close()
    folder?.remove()
  }
  return { ...opened, file: path, end }
}

type Change = { table: string; id: string; row?: Record<string, string | number | null> }

/**
 * Lets the sync client apply changes as if the service had sent them: with a `row` it is stored, without one
 * the row is deleted. Earlier local changes are marked as uploaded, since the client applies nothing while
 * uploads are pending.
 */
export async function download(sync: PowerSyncDatabase, changes: Change[]) {
  const control = (tx: LockContext, command: string, payload: unknown) =>
    tx.execute('SELECT powersync_control(?, ?)', [command, payload && JSON.stringify(payload)])
  const [known] = await sync.getAll<{ op: number | null }>('SELECT max(last_op) AS op FROM ps_buckets')
  const first = (known?.op ?? 0) + 1
  const data = changes.map(({ table, id, row }, index) => ({
    op_id: String(first + index),
    op: row ? 'PUT' : 'REMOVE',
    object_type: table,
    object_id: id,
    // Checksums of operations add up; with all at 0 the bucket's stays 0.
    checksum: 0,
    data: row && JSON.stringify(row),
  }))
  const last_op_id = String(first + changes.length - 1)
  const lines = [
    { checkpoint: { last_op_id, buckets: [{ bucket: 'all', checksum: 0 }] } },
    { data: { bucket: 'all', data } },
    { checkpoint_complete: { last_op_id } },
  ]
  await sync.writeTransaction(async tx => {
    await tx.execute('DELETE FROM ps_crud')
    await tx.execute("SELECT powersync_control('target_checkpoint_request_id', '0')")
    await control(tx, 'start', { schema: orvanelSchema().toJSON() })
    for (const line of lines) await control(tx, 'line_text', line)
    await control(tx, 'stop', null)
  })
}
