import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { SqlValue } from '#main/database/queryable.ts'
import { UPDATE_ONLY } from './synced-columns.ts'
import { download, openTestAccount } from './testing.ts'
import { installTriggers } from './triggers.ts'

let account: Awaited<ReturnType<typeof openTestAccount>>
beforeAll(async () => {
  account = await openTestAccount()
})
afterAll(() => account.end())

const at = '2026-03-02T09:00:00.000Z'
const later = '2026-03-02T10:00:00.000Z'
const stamps = { created_at: at, updated_at: at }

const run = (sql: string, params: SqlValue[] = []) => account.db.execute(sql, params)
const put = (table: string, row: Record<string, SqlValue>) =>
  run(
    `INSERT INTO ${table} (${Object.keys(row).join(', ')}) VALUES (${Object.keys(row).map(() => '?')})`,
    Object.values(row),
  )
/** The changes queued for upload, by transaction. */
async function queued() {
  const rows = await account.db.getAll<{ tx_id: number; data: string }>('SELECT * FROM ps_crud ORDER BY id')
  return rows.map(({ data }) => JSON.parse(data))
}

beforeEach(async () => {
  for (const table of ['workspaces', 'items', 'tags', 'conflicts']) await run(`DELETE FROM ${table}`)
  await put('workspaces', { id: 'vesk', name: 'Study', ...stamps })
  await put('items', { id: 'task', kind: 'task', title: 'Read', workspace_id: 'vesk', ...stamps })
  await run('DELETE FROM ps_crud')
})

test('each change is queued with the transaction that made it', async () => {
  await account.db.transaction(async () => {
    await put('tags', { id: 'tag', name: 'deep', ...stamps })
    await run("UPDATE tags SET name = 'shallow', updated_at = ?", [later])
  })
  await run('DELETE FROM tags')
  expect(await queued()).toEqual([
    { op: 'PUT', id: 'tag', type: 'tags', data: { name: 'deep', ...stamps, deleted_at: null } },
    {
      op: 'PATCH',
      id: 'tag',
      type: 'tags',
      data: { name: 'shallow', updated_at: later },
      old: { name: 'deep', updated_at: at },
    },
    {
      op: 'DELETE',
      id: 'tag',
      type: 'tags',
      old: { name: 'shallow', created_at: at, updated_at: later, deleted_at: null },
    },
  ])
  const transactions = await account.db.getAll<{ n: number }>(
    'SELECT count(*) AS n FROM ps_crud GROUP BY tx_id ORDER BY tx_id',
  )
  expect(transactions).toEqual([{ n: 2 }, { n: 1 }])
})

test('a change that stays on this device, or changes nothing, is not queued', async () => {
  await run("UPDATE items SET calendar_event_id = 'event', calendar_dirty = 1")
  await run("UPDATE items SET title = 'Read', due_date = NULL")
  expect(await queued()).toEqual([])
})

test('columns that exclude or complete each other are uploaded together', async () => {
  await put('task_timeboxes', { id: 'box', item_id: 'task', start_at: at, end_at: later, ...stamps })
  await run('DELETE FROM ps_crud')
  const end = '2026-03-02T11:00:00.000Z'
  const day = '2026-03-02'
  const cases: [string, Record<string, SqlValue>, Record<string, SqlValue>][] = [
    [`task_timeboxes SET end_at = '${end}'`, { start_at: at, end_at: end }, { start_at: at, end_at: later }],
    [`items SET due_date = '${day}'`, { due_date: day, horizon: null }, { due_date: null, horizon: null }],
    // Completing a daily task here and changing its time on another device can still be merged.
    [
      "items SET start_time = '09:00'",
      { start_time: '09:00', end_time: null, horizon: null },
      { start_time: null, end_time: null, horizon: null },
    ],
    [
      "items SET horizon = '2026', due_date = NULL, start_time = NULL",
      { horizon: '2026', due_date: null, start_time: null, end_time: null, recur: null },
      { horizon: null, due_date: day, start_time: '09:00', end_time: null, recur: null },
    ],
    [
      "items SET section_id = 's'",
      { section_id: 's', workspace_id: 'vesk' },
      { section_id: null, workspace_id: 'vesk' },
    ],
    [
      'items SET workspace_id = NULL',
      { workspace_id: null, section_id: 's', state_id: null },
      { workspace_id: 'vesk', section_id: 's', state_id: null },
    ],
  ]
  for (const [change, data, old] of cases) {
    await run(`UPDATE ${change}`)
    expect(await queued()).toMatchObject([{ op: 'PATCH', data, old }])
    await run('DELETE FROM ps_crud')
  }
})

test('a task in the trash is restored and purged with its whole text', async () => {
  await run('UPDATE items SET deleted_at = ?', [at])
  expect(await queued()).toMatchObject([{ data: { deleted_at: at }, old: { deleted_at: null } }])
  for (const change of ['deleted_at = NULL', `deleted_at = '${at}'`, "title = ''"]) {
    await run(`UPDATE items SET ${change}`)
  }
  const [, restored, , purged] = await queued()
  expect(restored.data).toMatchObject({ title: 'Read', body: null, deleted_at: null })
  expect(purged).toMatchObject({
    data: { title: '', deleted_at: at },
    old: { title: 'Read', deleted_at: at },
  })
  // If another device has restored and edited it, this older text must not replace the new one.
  await run('DELETE FROM ps_crud')
  await run("UPDATE items SET state_id = 'gone'")
  const [moved] = await queued()
  expect(moved.data).toEqual({ state_id: 'gone', workspace_id: 'vesk' })
})

test('only the resolution of a conflict is uploaded', async () => {
  const conflict = { table_name: 'items', row_id: 'task', device_id: 'd', fields: '["title"]', mine: '{}' }
  await download(account.sync, [{ table: 'conflicts', id: 'c', row: { ...conflict, created_at: at } }])
  await run('UPDATE conflicts SET resolved_at = ?', [later])
  await run('DELETE FROM conflicts')
  expect(await queued()).toEqual([
    { op: 'PATCH', id: 'c', type: 'conflicts', data: { resolved_at: later }, old: { resolved_at: null } },
  ])
})

test('the id of a row never changes', async () => {
  await expect(run("UPDATE items SET id = 'other'")).rejects.toThrow('Cannot update id')
})

test('a download keeps device-only columns, accepts a child before its parent, and is not uploaded again', async () => {
  const resource = {
    workspace_id: 'new',
    kind: 'app',
    target: 'com.example.notes',
    label: 'Notes',
    sort_order: 0,
    args: null,
    open_on_start: 1,
    origin_os: 'macos',
    origin_device_id: 'there',
  }
  await download(account.sync, [
    { table: 'resources', id: 'app', row: resource },
    { table: 'workspaces', id: 'new', row: { name: 'New', sort_order: 0, ...stamps } },
  ])
  await run("UPDATE resources SET local_target = '/here/Notes.app'")
  await download(account.sync, [{ table: 'resources', id: 'app', row: { ...resource, label: 'My notes' } }])

  expect(await account.db.getAll('SELECT label, local_target FROM resources')).toEqual([
    { label: 'My notes', local_target: '/here/Notes.app' },
  ])
  expect(await queued()).toEqual([])

  await download(account.sync, [{ table: 'resources', id: 'app' }])
  expect(await account.db.getAll('SELECT * FROM resources')).toEqual([])
  expect(await queued()).toEqual([])
})

test('a completion of the same day with another id replaces the one from here', async () => {
  const row = { item_id: 'task', completed_at: at, round: '2026-03-02' }
  const task = { kind: 'task', title: 'Read', done: 0, ...stamps }
  // The client may apply them in any order, so both are tested.
  for (const [mine, theirs] of [
    ['a', 'b'],
    ['d', 'c'],
  ] as const) {
    await run('DELETE FROM item_completions')
    await put('item_completions', { id: mine, ...row })
    await download(account.sync, [
      { table: 'items', id: 'task', row: task },
      { table: 'item_completions', id: theirs, row: { ...row, completed_at: later } },
    ])
    expect(await account.db.getAll('SELECT id, completed_at FROM item_completions')).toEqual([
      { id: theirs, completed_at: later },
    ])
    await download(account.sync, [{ table: 'item_completions', id: theirs }])
  }
})

test('installing the triggers again writes nothing, and an outdated one is replaced', async () => {
  const { db } = account
  const triggers = () => db.getAll("SELECT name, sql FROM sqlite_master WHERE type = 'trigger' ORDER BY name")
  const [updatedOnly] = UPDATE_ONLY
  const [before, version] = [await triggers(), await db.getAll('PRAGMA schema_version')]
  await installTriggers(db)
  expect(await db.getAll('PRAGMA schema_version')).toEqual(version)

  await db.execute('DROP TRIGGER ps_tags_insert')
  await db.execute('CREATE TRIGGER ps_tags_insert AFTER INSERT ON tags BEGIN DELETE FROM tags; END')
  await installTriggers(db)
  expect(await triggers()).toEqual(before)

  // One that this version no longer has is dropped.
  await db.execute(
    `CREATE TRIGGER ps_${updatedOnly}_insert AFTER INSERT ON ${updatedOnly} BEGIN SELECT 1; END`,
  )
  await installTriggers(db)
  expect(await triggers()).toEqual(before)
})
