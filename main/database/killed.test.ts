import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import { openTestAccount } from '#main/sync/testing.ts'
import { folderForTest } from '#tests/support/test-folder.ts'

/** Opens the account's database and writes pairs of rows for ever, printing each pair's name once it is stored. */
const writer = (file: string, round: number) => `
  const { openTestAccount } = await import('#main/sync/testing.ts')
  const { db } = await openTestAccount(${JSON.stringify(file)})
  for (let n = 0; ; n++) {
    const pair = '${round}-' + n
    await db.transaction(async () => {
      for (const half of ['a', 'b']) {
        await db.execute("INSERT INTO tags (id, name, created_at, updated_at) VALUES (?, ?, '', '')", [pair + half, half])
      }
    })
    process.stdout.write(pair + ' ')
  }`

/** Opens the account's database in a process that is killed as soon as it has run the given statement. */
async function killedAt(file: string, statement: string): Promise<void> {
  const script = `
    const { PowerSyncQueryable } = await import('#main/database/power-sync-queryable.ts')
    const { execute } = PowerSyncQueryable.prototype
    PowerSyncQueryable.prototype.execute = async function (sql, params) {
      await execute.call(this, sql, params)
      if (sql.includes(${JSON.stringify(statement)})) process.kill(process.pid, 'SIGKILL')
    }
    const { openTestAccount } = await import('#main/sync/testing.ts')
    await openTestAccount(${JSON.stringify(file)})
    process.exit(0)`
  const [code] = await once(spawn(process.execPath, ['-e', script], { stdio: 'inherit' }), 'close')
  expect(code, `the opening came to ${statement}`).not.toBe(0)
}

/** Runs the script until it is killed, `ms` after its start or after the first pair it stored. */
async function killedAfter(ms: number, since: 'start' | 'pair', script: string): Promise<string[]> {
  const child = spawn(process.execPath, ['-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let output = ''
  child.stdout.on('data', data => {
    output += data
  })
  if (since === 'pair') await once(child.stdout, 'data')
  setTimeout(() => child.kill('SIGKILL'), ms)
  await new Promise(resolve => child.on('close', resolve))
  // The last word may be cut short.
  return output.split(' ').slice(0, -1)
}

test('a process killed while it opens, migrates or writes loses nothing it had stored', async () => {
  const folder = folderForTest()
  const file = join(folder, 'orvanel.sqlite')
  const old = new Database(file)
  old.exec(`
    CREATE TABLE workspaces (id TEXT PRIMARY KEY, name TEXT NOT NULL, sort_order INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
    CREATE TABLE sessions (id TEXT PRIMARY KEY, workspace_id TEXT REFERENCES workspaces(id) ON DELETE SET NULL,
      workspace_name TEXT NOT NULL, started_at TEXT NOT NULL, stopped_at TEXT, log TEXT, status TEXT NOT NULL);
    CREATE TABLE tasks (id TEXT PRIMARY KEY, title TEXT NOT NULL, workspace_id TEXT, done INTEGER NOT NULL,
      completed_at TEXT, created_at TEXT NOT NULL);
    INSERT INTO workspaces VALUES ('vesk', 'Study', 0, '', '');
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000)
    INSERT INTO tasks SELECT 't' || i, 'Task', 'vesk', 0, NULL, '' FROM n;
    INSERT INTO sessions SELECT id, 'vesk', 'Study', '', '', '', 'completed' FROM tasks;`)
  old.close()

  // Killed with the tasks in both tables, with the sessions in neither, and with half of the triggers made.
  await killedAt(file, 'INSERT OR IGNORE INTO items')
  await killedAt(file, 'DROP TABLE sessions')
  await killedAt(file, 'CREATE TRIGGER ps_items_update')
  const stored: string[] = []
  for (const [round, since] of (['start', 'start', 'pair', 'pair'] as const).entries()) {
    const ms = since === 'start' ? 300 + Math.random() * 500 : Math.random() * 100
    stored.push(...(await killedAfter(ms, since, writer(file, round))))
  }

  const { db, end } = await openTestAccount(file)
  const tags = new Set((await db.getAll<{ id: string }>('SELECT id FROM tags')).map(({ id }) => id))
  expect(stored.filter(pair => !tags.has(`${pair}a`))).toEqual([])
  expect([...tags].filter(id => !tags.has(id.slice(0, -1) + (id.endsWith('a') ? 'b' : 'a')))).toEqual([])
  expect(await db.getAll('SELECT count(*) AS n FROM items')).toEqual([{ n: 2000 }])
  expect(await db.getAll('SELECT count(*) AS n, count(origin_device_id) AS owned FROM sessions')).toEqual([
    { n: 2000, owned: 2000 },
  ])
  expect(await db.getAll('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }])
  const queued = await db.getAll("SELECT 1 FROM ps_crud WHERE data ->> 'type' = 'tags'")
  expect(queued).toHaveLength(tags.size)
  await end()
  expect(stored.length).toBeGreaterThan(0)
})
