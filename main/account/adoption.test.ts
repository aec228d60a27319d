import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { openDatabase } from '#main/database/open-database.ts'
import type { SqlValue } from '#main/database/queryable.ts'
import { openTestAccount } from '#main/sync/testing.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { Session } from '#shared/records/session.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { LocalDataAdoption } from './adoption.ts'

type Row = Record<string, SqlValue>

const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`
const at = '2026-03-02T09:00:00.000Z'
const later = '2026-03-02T10:00:00.000Z'
const stamps = { created_at: at, updated_at: at }
const [vesk, task, session] = [id(1), id(2), id(3)]

const everyday: [string, Row][] = [
  ['workspaces', { id: vesk, name: '논문', ...stamps }],
  ['resources', resource({ local_target: '/here' })],
  [
    'items',
    { id: task, kind: 'task', title: '읽기', workspace_id: vesk, calendar_event_id: 'old', ...stamps },
  ],
  ['item_completions', { id: id(4), item_id: task, completed_at: at, round: '2026-03-02' }],
  ['sessions', finished({})],
  ['calendar_sync', { session_id: session, status: 'synced', calendar_event_id: 'event' }],
]

function resource(more: Row): Row {
  const app = { kind: 'app', target: 'com.example', label: '앱', origin_device_id: 'before' }
  return { id: id(5), workspace_id: vesk, ...app, ...more }
}
function finished(more: Row): Row {
  const times = { started_at: at, stopped_at: later, status: 'completed' }
  return {
    id: session,
    workspace_id: vesk,
    workspace_name: '논문',
    origin_device_id: 'before',
    ...times,
    ...more,
  }
}

let account: Awaited<ReturnType<typeof openTestAccount>>
beforeAll(async () => {
  account = await openTestAccount()
})
afterAll(() => account.end())

let folder: string
beforeEach(async () => {
  folder = folderForTest()
  for (const table of ['workspaces', 'items', 'sessions', 'tags', 'ps_crud']) {
    await account.db.execute(`DELETE FROM ${table}`)
  }
})

const rootDatabase = () => join(folder, 'orvanel.sqlite')

async function device(rows: [string, Row][]) {
  const root = await openDatabase(rootDatabase())
  for (const [table, row] of rows) {
    const columns = Object.keys(row)
    await root.execute(
      `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
      Object.values(row),
    )
  }
  await root.close()
}

function adoption(status: Partial<AccountStatus> = {}, active: Partial<Session> | null = null) {
  return new LocalDataAdoption({
    rootDatabase: rootDatabase(),
    backups: join(folder, 'backups'),
    db: account.db,
    deviceId: 'this-device',
    sessions: { findActive: async () => active as Session | null },
    account: () => ({ state: 'signed-in', phase: 'idle', ...status }) as AccountStatus,
    syncConfigured: true,
    clock: { now: () => new Date(2026, 11, 21, 9, 5, 3) },
  })
}

test('data from before the sign-in moves into the account, and its old file is kept as a backup', async () => {
  await device(everyday)
  expect(await adoption().state()).toEqual({
    offer: { workspaces: 1, items: 1, sessions: 1 },
    adoptedAt: null,
  })
  const backup = join(folder, 'backups', 'orvanel-20261221-090503-adopted.sqlite')
  const result = await adoption().adopt()
  expect(result).toMatchObject({ skipped: 0, backup })
  expect(result.moved).toMatchObject({ workspaces: 1, items: 1, resources: 1, images: 0, calendar_sync: 1 })

  expect(await account.db.getAll('SELECT origin_device_id, local_target FROM resources')).toEqual([
    { origin_device_id: 'this-device', local_target: '/here' },
  ])
  expect(await account.db.getAll("SELECT data ->> 'type' AS type FROM ps_crud ORDER BY id")).toEqual(
    everyday.slice(0, -1).map(([type]) => ({ type })),
  )
  expect(existsSync(rootDatabase())).toBe(false)
  expect(readdirSync(join(folder, 'backups'))).toEqual(['orvanel-20261221-090503-adopted.sqlite'])
  expect(await adoption().state()).toEqual({ offer: null, adoptedAt: '2026-12-21' })
  await expect(adoption().adopt()).rejects.toThrow('옮길 자료가 없습니다')
  expect(existsSync(rootDatabase())).toBe(false)
})

test('when the old file could not be moved, the next attempt only moves it', async () => {
  await device(everyday)
  writeFileSync(join(folder, 'backups'), 'in the way')
  await expect(adoption().adopt()).rejects.toThrow('자료는 옮겨졌지만')
  await account.db.execute("UPDATE items SET title = '다시 읽기', calendar_event_id = 'new'")
  // The same day was checked off again meanwhile.
  await account.db.execute('UPDATE item_completions SET completed_at = ?', [later])
  await account.db.execute('DELETE FROM item_completions')
  await account.db.execute('INSERT INTO item_completions VALUES (?, ?, ?, ?)', [
    id(9),
    task,
    later,
    '2026-03-02',
  ])

  rmSync(join(folder, 'backups'))
  expect(await adoption().adopt()).toMatchObject({ skipped: everyday.length })
  expect(await account.db.getAll('SELECT title, calendar_event_id FROM items')).toEqual([
    { title: '다시 읽기', calendar_event_id: 'new' },
  ])
  expect(existsSync(rootDatabase())).toBe(false)
})

const tag = (n: number): [string, Row] => ['tags', { id: id(100 + n), name: `태그 ${n}`, ...stamps }]
const card = (n: number): [string, Row] => [
  'vesk_cards',
  { id: id(100 + n), workspace_id: vesk, kind: 'note', ref_id: id(n), position: 'a0', ...stamps },
]
const state = (name: string, n = 0): [string, Row] => [
  'task_states',
  { id: id(100 + n), workspace_id: vesk, name, ...stamps },
]
const image: Row = { storage_attempt: 'x', name: 'x', mime: 'image/png', width: 1, height: 1, bytes: 1 }
const veskRow: [string, Row] = ['workspaces', { id: vesk, name: '논문', ...stamps }]
const interval = [{ itemId: id(99), title: '없는 일', startedAt: at, stoppedAt: later }]

test.each<[string, [string, Row][]]>([
  [
    '진행 중인 세션이 있습니다',
    [['sessions', finished({ workspace_id: null, stopped_at: null, status: 'active' })]],
  ],
  [
    'tags 1건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (태그는 200개까지 만들 수 있습니다)',
    Array.from({ length: 201 }, (_, n) => tag(n)),
  ],
  [
    'images 1건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (클라우드 이미지는',
    [veskRow, ['images', { id: id(8), workspace_id: vesk, ...image, ...stamps }]],
  ],
  [
    'workspaces 1건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (끝 이름이 겹칩니다)',
    [['workspaces', { ...veskRow[1], todo_label: 'Done' }]],
  ],
  [
    'task_states 1건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (상태 이름이 겹칩니다)',
    [veskRow, state('할 일')],
  ],
  ['task_states 11건', [veskRow, ...Array.from({ length: 11 }, (_, n) => state(`상태 ${n}`, n))]],
  [
    'task_states 1건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (지워진 베스크의 상태)',
    [['workspaces', { ...veskRow[1], deleted_at: at }], state('검토')],
  ],
  [
    'vesk_cards 3건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (position)',
    [veskRow, card(1), card(2), card(3)],
  ],
  [
    'items 1건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (작업 상태)',
    [
      veskRow,
      ['items', { id: task, kind: 'task', title: '', workspace_id: vesk, state_id: id(77), ...stamps }],
    ],
  ],
  [
    'sessions 1건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (작업 수행 구간)',
    [veskRow, ['sessions', finished({ task_intervals: JSON.stringify(interval) })]],
  ],
  [
    'task_views 1건이 서버 규칙에 맞지 않아 옮기지 않았습니다 (보기 설정)',
    [['task_views', { id: id(8), name: '보기', config: '{}', ...stamps }]],
  ],
])('what the server would refuse stays where it is: %s', async (message, rows) => {
  await device(rows)
  await expect(adoption().adopt()).rejects.toThrow(message)
  expect(await account.db.getAll('SELECT * FROM ps_crud')).toEqual([])
  expect(existsSync(rootDatabase())).toBe(true)
})

test('nothing is offered or moved while the state of the account or a session forbids it', async () => {
  await device(everyday)
  await expect(adoption({ state: 'needs-login' }).adopt()).rejects.toThrow('로그인 뒤에 옮길 수 있습니다')
  await expect(adoption({ phase: 'preparing' }).adopt()).rejects.toThrow('계정 전환이 끝난 뒤에')
  await expect(adoption({}, { id: 'running' }).adopt()).rejects.toThrow('진행 중인 세션을 먼저')
  expect(await adoption({ state: 'needs-login' }).state()).toEqual({ offer: null, adoptedAt: null })
  expect(await account.db.getAll('SELECT * FROM workspaces')).toEqual([])
})
