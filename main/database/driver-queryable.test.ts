import { expect, test } from 'vitest'
import { openTestDatabase } from './testing.ts'

test('a fresh database answers with rows, nothing and null', async () => {
  const db = await openTestDatabase()
  await db.execute('INSERT INTO kv (key, value) VALUES (?, ?)', ['theme', 'dark'])
  expect(await db.getAll("SELECT value FROM kv WHERE key = 'theme'")).toEqual([{ value: 'dark' }])
  expect(await db.getAll("SELECT value FROM kv WHERE key = 'none'")).toEqual([])
  expect(await db.getOptional("SELECT value FROM kv WHERE key = 'none'")).toBeNull()
  await db.close()
})
