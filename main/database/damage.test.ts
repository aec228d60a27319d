import { closeSync, mkdirSync, openSync, readdirSync, writeFileSync, writeSync } from 'node:fs'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestAccount } from '#main/sync/testing.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { databaseFault, setAside, suspectDamage } from './damage.ts'

const newFile = () => join(folderForTest(), 'orvanel.sqlite')

/** An account whose table of tags begins with a damaged page. */
async function withDamagedPage() {
  const file = newFile()
  await (await openTestAccount(file)).end()
  const db = new Database(file)
  db.pragma('wal_checkpoint(TRUNCATE)')
  const page = db.prepare<[], number>("SELECT rootpage FROM sqlite_schema WHERE name = 'tags'").pluck().get()!
  db.close()
  const handle = openSync(file, 'r+')
  writeSync(handle, Buffer.alloc(4096, 0x55), 0, 4096, (page - 1) * 4096)
  closeSync(handle)
  return file
}

test('a file that is no database is distinguished from a full disk and from other errors', async () => {
  const file = newFile()
  writeFileSync(file, 'damaged'.repeat(1000))
  const failure = await openTestAccount(file).catch(error => error)
  expect(databaseFault(failure)).toBe('damaged')
  expect(databaseFault(new Error('database or disk is full'))).toBe('full')
  expect(databaseFault(new Error('no such table: items'))).toBeNull()
})

test('after a read meets a damaged page, the next launch refuses the file and sets it aside', async () => {
  const file = await withDamagedPage()
  const { db, end } = await openTestAccount(file)
  await expect(db.getAll('SELECT * FROM tags')).rejects.toThrow('오르바넬을 다시 시작')
  await end()
  for (let launch = 0; launch < 2; launch++) {
    expect(databaseFault(await openTestAccount(file).catch(error => error))).toBe('damaged')
  }

  setAside(file)
  const anew = await openTestAccount(file)
  expect(await anew.db.getAll('SELECT * FROM tags')).toEqual([])
  await anew.end()
  expect(readdirSync(dirname(file))).toContainEqual(expect.stringMatching(/^orvanel\.damaged-\d+\.sqlite$/))
})

test('a damaged file that can’t be moved keeps its log', () => {
  vi.useFakeTimers({ now: new Date('2026-03-02T09:00:00.000Z') })
  onTestFinished(() => void vi.useRealTimers())
  const file = newFile()
  for (const part of ['', '-wal']) writeFileSync(file + part, part)
  // A folder with the new name makes the rename fail, as a file that another program has open would.
  const name = 'orvanel.damaged-20260302090000000.sqlite'
  mkdirSync(join(dirname(file), name))
  expect(() => setAside(file)).toThrow('옮기지 못했습니다')
  expect(readdirSync(dirname(file)).sort()).toEqual([name, 'orvanel.sqlite', 'orvanel.sqlite-wal'])
})

test('a suspected database that is undamaged opens as usual', async () => {
  const file = newFile()
  await (await openTestAccount(file)).end()
  suspectDamage(file)
  await (await openTestAccount(file)).end()
  expect(readdirSync(dirname(file))).not.toContain('orvanel.sqlite.suspect')
})
