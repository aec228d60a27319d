import { afterAll, beforeAll, expect, test } from 'vitest'
import { download, openTestAccount } from '#main/sync/testing.ts'
import { openTestVesks, type TestVesks } from '#main/vesks/testing.ts'
import type { CalendarSyncInput } from './calendar-sync-repository.ts'

let account: Awaited<ReturnType<typeof openTestAccount>>
let here: TestVesks
let vesk: string
beforeAll(async () => {
  account = await openTestAccount()
  here = await openTestVesks({ db: account.db })
  vesk = (await here.workspaces.create('논문')).id
})
afterAll(() => account.end())

type Ledger = Omit<CalendarSyncInput, 'sessionId'>
const at = '2026-03-02T09:00:00.000Z'
const written: Ledger = {
  ...{ status: 'synced', calendarEventId: 'event', attempts: 1, lastError: null },
  ...{ lastAttemptAt: at, syncedAt: at },
}
const failed: Ledger = { ...written, status: 'failed', calendarEventId: null, lastError: 'offline' }
const untried: Ledger = { ...failed, status: 'pending', attempts: 0, lastAttemptAt: null, syncedAt: null }

async function finished(ledger: Ledger) {
  const { session } = await here.sessions.start(vesk)
  await here.sessions.stop(session.id, '서론')
  await here.ledger.upsert({ ...ledger, sessionId: session.id })
  return session.id
}

/** Downloads a session as another device has changed it, together with all other rows. */
async function changeElsewhere(id: string, change: Record<string, string>) {
  const changes = []
  for (const table of ['workspaces', 'task_states', 'sessions']) {
    for (const { id: rowId, ...row } of await account.db.getAll(`SELECT * FROM ${table}`)) {
      changes.push({ table, id: String(rowId), row: rowId === id ? { ...row, ...change } : row })
    }
  }
  await download(account.sync, changes)
}

const binned = { status: 'discarded', discarded_at: at }
test.each<[string, Ledger, Record<string, string>, (id: string) => Promise<unknown>]>([
  ['binned', written, binned, id => here.sessions.trash(id)],
  ['binned after a failed attempt', failed, binned, id => here.sessions.trash(id)],
  ['binned before any attempt', untried, binned, id => here.sessions.trash(id)],
  ['given another log', written, { log: '본론' }, id => here.sessions.editLog(id, '본론', '서론')],
  ['given another log too early', untried, { log: '본론' }, id => here.sessions.editLog(id, '본론', '서론')],
])(
  'a session %s elsewhere leaves the same calendar work as one changed here',
  async (_, ledger, row, change) => {
    const local = await finished(ledger)
    const remote = await finished(ledger)
    await change(local)
    await changeElsewhere(remote, row)
    const owed = await here.ledger.get(local)
    expect(await here.ledger.get(remote)).toEqual(owed && { ...owed, sessionId: remote })
  },
)

test('a session renamed elsewhere has its event renamed', async () => {
  const id = await finished(written)
  await changeElsewhere(id, { workspace_name: '학위 논문' })
  expect(await here.ledger.get(id)).toMatchObject({ status: 'synced', titleDirty: true })
})
