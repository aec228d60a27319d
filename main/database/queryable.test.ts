import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { openTestAccount } from '#main/sync/testing.ts'
import type { Queryable } from './queryable.ts'
import { openTestDatabase } from './testing.ts'

const adapters = [
  ['a device-only database', async () => ({ db: await openTestDatabase(), end: () => {} })],
  ['an account', openTestAccount],
] as const

describe.each(adapters)('%s', (_, open) => {
  let opened: { db: Queryable; end(): unknown }
  beforeAll(async () => {
    opened = await open()
  })
  afterAll(() => opened.end())

  async function database(): Promise<Queryable> {
    await opened.db.execute('DELETE FROM kv')
    return opened.db
  }
  const put = (db: Queryable, key: string) => db.execute("INSERT INTO kv VALUES (?, '')", [key])
  const keys = async (db: Queryable) =>
    (await db.getAll<{ key: string }>('SELECT key FROM kv ORDER BY rowid')).map(({ key }) => key)

  test('answers with rows, nothing and null, and runs scripts', async () => {
    const db = await database()
    await db.executeScript("INSERT INTO kv VALUES ('a', '1;'); -- one;\nINSERT INTO kv VALUES ('b', '2')")
    expect(await db.getAll('SELECT value FROM kv ORDER BY key')).toEqual([{ value: '1;' }, { value: '2' }])
    expect(await db.getAll('SELECT value FROM kv WHERE key = ?', ['c'])).toEqual([])
    expect(await db.getOptional('SELECT value FROM kv WHERE key = ?', ['c'])).toBeNull()
  })

  test('transactions run one after another, whatever they await', async () => {
    const db = await database()
    const write = (name: string, ms: number) =>
      db.transaction(async () => {
        await put(db, `${name}1`)
        await new Promise(resolve => setTimeout(resolve, ms))
        await put(db, `${name}2`)
      })
    await Promise.all([write('a', 30), write('b', 0), put(db, 'c')])
    expect(await keys(db)).toEqual(['a1', 'a2', 'b1', 'b2', 'c'])
  })

  test('nobody outside sees half of a transaction', async () => {
    const db = await database()
    const halfway = Promise.withResolvers<void>()
    const writing = db.transaction(async () => {
      await put(db, 'a')
      halfway.resolve()
      await new Promise(resolve => setTimeout(resolve, 20))
      await put(db, 'b')
    })
    await halfway.promise
    expect([[], ['a', 'b']]).toContainEqual(await keys(db))
    await writing
  })

  test('a nested transaction is part of the outer one', async () => {
    const db = await database()
    const failing = (key: string) =>
      db.transaction(async () => {
        await put(db, key)
        throw new Error('no')
      })
    await db.transaction(async () => {
      await put(db, 'outer')
      await failing('inner').catch(() => {})
    })
    expect(await keys(db)).toEqual(['outer', 'inner'])

    const undone = db.transaction(async () => {
      await put(db, 'gone')
      await failing('gone too')
    })
    await expect(undone).rejects.toThrow('no')
    expect(await keys(db)).toEqual(['outer', 'inner'])
  })

  test('a reference to a missing row fails the commit, and later writes are kept', async () => {
    const db = await database()
    const item = (id: string, vesk: string) =>
      db.execute(
        `INSERT INTO items (id, kind, title, workspace_id, created_at, updated_at)
         VALUES (?, 'task', 'Read', ?, '', '')`,
        [id, vesk],
      )
    await expect(db.transaction(() => item('a', 'nowhere'))).rejects.toThrow('FOREIGN KEY')
    await db.transaction(async () => {
      await item('b', 'vesk')
      await db.execute(
        "INSERT INTO workspaces (id, name, created_at, updated_at) VALUES ('vesk', '', '', '')",
      )
    })
    await put(db, 'later')
    expect(await db.getAll('SELECT id FROM items')).toEqual([{ id: 'b' }])
    expect(await keys(db)).toEqual(['later'])
  })

  test('a failed statement fails only its own call', async () => {
    const db = await database()
    const calls = [put(db, 'a'), db.execute('INSERT INTO nothing VALUES (1)'), put(db, 'b')]
    const outcomes = await Promise.allSettled(calls)
    expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
    expect(await keys(db)).toEqual(['a', 'b'])
  })

  test('a call that outlives its transaction doesn’t belong to it', async () => {
    const db = await database()
    let late: Promise<void> | undefined
    await db.transaction(async () => {
      late = new Promise(resolve => setTimeout(resolve, 10)).then(() => put(db, 'late'))
    })
    const rolledBack = db.transaction(async () => {
      await new Promise(resolve => setTimeout(resolve, 30))
      throw new Error('no')
    })
    await expect(rolledBack).rejects.toThrow('no')
    await late
    expect(await keys(db)).toEqual(['late'])
  })
})
