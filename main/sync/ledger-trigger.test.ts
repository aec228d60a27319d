import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { DAY_MS } from '#shared/schedule/days.ts'
import { download, openTestAccount } from './testing.ts'

let account: Awaited<ReturnType<typeof openTestAccount>>
beforeAll(async () => {
  account = await openTestAccount()
})
afterAll(() => account.end())

const session = {
  workspace_name: 'Study',
  started_at: '2026-03-02T09:00:00.000Z',
  stopped_at: '2026-03-02T10:00:00.000Z',
  log: null,
  status: 'completed',
  origin_device_id: 'here',
}
const changeElsewhere = (changes: Partial<Record<keyof typeof session, string>>) =>
  download(account.sync, [{ table: 'sessions', id: 's', row: { ...session, ...changes } }])

beforeEach(async () => {
  await account.db.execute('DELETE FROM sessions')
  await changeElsewhere({})
})

const written = { status: 'synced', calendar_event_id: 'event', attempts: 1 }
const tried = { status: 'failed', calendar_event_id: null, attempts: 1 }
const untried = { status: 'pending', calendar_event_id: null, attempts: 0 }
const clean = { title_dirty: 0, log_dirty: 0, delete_owed: 0 }
const owed = { status: 'synced', title_dirty: 0, log_dirty: 0, delete_owed: 1 }

test.each([
  ['binned, with an event', written, { status: 'discarded', log: 'x' }, { ...written, ...owed }],
  ['binned, perhaps with an event', tried, { status: 'discarded' }, { ...tried, ...owed }],
  ['binned, without an event', untried, { status: 'discarded' }, null],
  ['given another log', written, { log: 'Read' }, { ...written, ...clean, log_dirty: 1 }],
  ['renamed', written, { workspace_name: 'Work' }, { ...written, ...clean, title_dirty: 1 }],
  [
    'changed before its event is written',
    tried,
    { log: 'Read', workspace_name: 'Work' },
    { ...tried, ...clean },
  ],
  ['ended later', written, { stopped_at: '2026-03-02T11:00:00.000Z' }, { ...written, ...clean }],
])('a session %s on another device', async (_, before, change, after) => {
  await account.db.execute(
    'INSERT INTO calendar_sync (session_id, status, calendar_event_id, attempts) VALUES (?, ?, ?, ?)',
    ['s', before.status, before.calendar_event_id, before.attempts],
  )
  await changeElsewhere(change)
  const row = await account.db.getOptional(
    `SELECT status, calendar_event_id, attempts, title_dirty, log_dirty, delete_owed FROM calendar_sync`,
  )
  expect(row).toEqual(after)
})

const ago = (days: number) => new Date(Date.now() - days * DAY_MS).toISOString()
const binned = { status: 'discarded', stopped_at: ago(7) }
test.each([
  ['from the trash, with an event', written, binned, ['event']],
  ['from the trash, perhaps with an event', tried, binned, [null]],
  ['from the trash, without an event', untried, binned, []],
  ['after a month in which this device was off', written, { stopped_at: ago(31) }, ['event']],
  ['by a server that was restored from an older copy', written, { stopped_at: ago(7) }, []],
])('a session deleted %s', async (_, row, change, strays) => {
  await account.db.execute('DELETE FROM stray_events')
  await account.db.execute(
    'INSERT INTO calendar_sync (session_id, status, calendar_event_id, attempts) VALUES (?, ?, ?, ?)',
    ['s', row.status, row.calendar_event_id, row.attempts],
  )
  await changeElsewhere(change)
  await download(account.sync, [{ table: 'sessions', id: 's' }])
  expect(await account.db.getAll('SELECT * FROM stray_events')).toEqual(
    strays.map(calendar_event_id => ({ session_id: 's', calendar_event_id })),
  )
})
