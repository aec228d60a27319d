// One device of an account: the real database and sync client, with its own data folder.
import { join } from 'node:path'
import { ensureDeviceId } from '#main/database/device-id.ts'
import type { SqlValue } from '#main/database/queryable.ts'
import { OrvanelConnector } from '#main/sync/connector.ts'
import { SyncEngine } from '#main/sync/engine.ts'
import { openTestAccount } from '#main/sync/testing.ts'
import { serve } from './process.ts'

const [folder = '', setup = ''] = process.argv.slice(2)
const { url, publishableKey, powersyncUrl, token } = JSON.parse(setup)

const { db, sync, numbers } = await openTestAccount(join(folder, 'orvanel.sqlite'))
const deviceId = await ensureDeviceId(db)
const connector = new OrvanelConnector({
  endpoint: powersyncUrl,
  deviceId,
  numbers,
  accessToken: async () => token,
  async rpc(name, args) {
    const answer = await fetch(`${url}/rest/v1/rpc/${name}`, {
      method: 'POST',
      headers: {
        apikey: publishableKey,
        authorization: `Bearer ${token}`,
        'content-type': 'application/json',
      },
      body: JSON.stringify(args),
    })
    const body = await answer.json()
    return answer.ok ? { data: body, error: null } : { data: null, error: body }
  },
})
const engine = new SyncEngine({
  db: sync,
  connector,
  options: { crudUploadThrottleMs: 20, retryDelayMs: 100 },
})

const served = {
  deviceId: () => deviceId,
  online: () => engine.apply({ state: 'signed-in' }),
  offline: () => engine.disconnect(),
  status: () => engine.status(),
  /** Runs each list of statements in its own transaction. */
  write: async (...transactions: [sql: string, params: SqlValue[]][][]) => {
    for (const statements of transactions) {
      await db.transaction(async () => {
        for (const [sql, params] of statements) await db.execute(sql, params)
      })
    }
  },
  read: (sql: string) => db.getAll(sql),
}
export type Device = typeof served

serve(served)
