import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestAccount } from '#main/sync/testing.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { SqliteKvRepo } from './kv.ts'
import type { Queryable } from './queryable.ts'
import { openTestDatabase } from './testing.ts'
import { TRASH_STARTED_KEY, trashSince, unfinishedBackup } from './trash-start.ts'

let folder: string
beforeEach(() => {
  folder = folderForTest()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
})

async function profile(account?: Queryable) {
  const db = account ?? (await openTestDatabase())
  const kv = new SqliteKvRepo(db)
  await kv.set('note', 'kept')
  const backupPath = join(folder, 'backups', 'trash-start-user.sqlite')
  let minute = 0
  const now = () => new Date(Date.UTC(2026, 0, 1, 0, minute++))
  return { kv, backupPath, since: () => trashSince({ kv, db, backupPath, now }) }
}

test('the first call copies the database, later ones answer the same instant', async ({ onTestFinished }) => {
  const account = await openTestAccount()
  onTestFinished(account.end)
  const { backupPath, since } = await profile(account.db)
  expect(await since()).toBe('2026-01-01T00:00:00.000Z')
  expect(await since()).toBe('2026-01-01T00:00:00.000Z')
  expect(readdirSync(join(folder, 'backups'))).toEqual(['trash-start-user.sqlite'])
  const copy = new Database(backupPath, { readonly: true })
  expect(copy.prepare("SELECT value FROM kv WHERE key = 'note'").get()).toEqual({ value: 'kept' })
  copy.close()
  if (process.platform !== 'win32') expect(statSync(backupPath).mode & 0o777).toBe(0o600)
})

test('a copy that a crash left incomplete is made again', async () => {
  const { backupPath, since } = await profile()
  mkdirSync(join(folder, 'backups'))
  writeFileSync(unfinishedBackup(backupPath), 'half a database')
  expect(await since()).not.toBeNull()
  expect(readdirSync(join(folder, 'backups'))).toEqual(['trash-start-user.sqlite'])
})

test('a copy whose instant could not be stored does not prevent the next one', async () => {
  const { kv, since } = await profile()
  vi.spyOn(kv, 'set').mockRejectedValueOnce(new Error('disk full'))
  expect(await since()).toBeNull()
  expect(await since()).not.toBeNull()
  expect(readdirSync(join(folder, 'backups'))).toEqual(['trash-start-user.sqlite'])
})

test('a finished copy of an earlier profile is kept, and nothing may be purged', async () => {
  const { kv, backupPath, since } = await profile()
  mkdirSync(join(folder, 'backups'))
  writeFileSync(backupPath, 'an older database')
  expect(await since()).toBeNull()
  expect(await kv.get(TRASH_STARTED_KEY)).toBeNull()
  expect(existsSync(unfinishedBackup(backupPath))).toBe(false)
})
