import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { apply } from '#local/cloud/apply.ts'
import { replicate } from '#local/cloud/replication.ts'
import { type Row, Store } from '#local/cloud/store.ts'
import { TRASH_STARTED_KEY } from '#main/database/trash-start.ts'
import { openTestItems } from '#main/items/testing.ts'
import { SYNCED_COLUMNS, TABLES } from '#main/sync/synced-columns.ts'
import { download, openTestAccount } from '#main/sync/testing.ts'
import { TagService } from '#main/tags/tag-service.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { profileTrash } from './trash.ts'

const OWNER = 'a0000000-0000-4000-8000-000000000000'

export type TestDevice = Awaited<ReturnType<ReturnType<typeof openTestServer>['device']>>

/**
 * An account in the local cloud's database, and devices with the app's services that sync when the test calls `sync`.
 */
export function openTestServer() {
  const folder = folderForTest()
  const store = new Store(folder)
  store.exec('PRAGMA synchronous = OFF')
  onTestFinished(() => store.close())

  async function device(name: string) {
    const { db, sync, end } = await openTestAccount(join(folder, `${name}.sqlite`))
    onTestFinished(end)
    const app = await openTestItems(db, name)
    await app.kv.set(TRASH_STARTED_KEY, new Date(0).toISOString())
    let received = 0

    async function upload() {
      const queue = await db.getAll<{ tx_id: number; data: string }>(
        'SELECT tx_id, data FROM ps_crud ORDER BY id',
      )
      for (const [number, rows] of Map.groupBy(queue, row => row.tx_id)) {
        const operations = rows.map(({ data }) => {
          const { type: table, ...operation } = JSON.parse(data)
          return { table, ...operation }
        })
        apply(store, OWNER, name, number, operations)
      }
    }
    const trash = profileTrash({
      db,
      kv: app.kv,
      root: folder,
      profileDirectory: name,
      clock: app.clock,
      purgeTime: async () => app.clock.now(),
      keepers: [app.sessions, app.items],
    })
    return {
      ...app,
      tags: new TagService({ ...app, items: app.repo }),
      trash,
      /** Uploads this device's changes, then downloads those of the others. */
      async sync() {
        await upload()
        replicate(store)
        const operations = store.all<{ op_id: number; table: string; id: string; data: string | null }>(
          `SELECT op_id, table_name AS "table", row_id AS id, data FROM operations
            WHERE op_id > ? AND row_id IS NOT NULL ORDER BY op_id`,
          received,
        )
        received = operations.at(-1)?.op_id ?? received
        const changes = operations.map(({ table, id, data }) => {
          if (data === null) return { table, id }
          const { user_id: _owner, id: _id, ...row } = JSON.parse(data) as Row
          return { table, id, row }
        })
        await download(sync, changes)
        await trash.noticeLate()
      },
      /** All data that the account's devices share. */
      shared: () =>
        Promise.all(
          TABLES.map(async table => [
            table,
            await db.getAll(`SELECT id, ${SYNCED_COLUMNS[table].join(', ')} FROM ${table} ORDER BY id`),
          ]),
        ),
    }
  }
  return { device }
}
