import { join } from 'node:path'
import Database from 'better-sqlite3'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { openTestAccount } from '#main/sync/testing.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { defaultStateId } from './default-state-id.ts'
import { ensureDeferredForeignKeys } from './deferred-keys.ts'
import { ensureDeviceId } from './device-id.ts'
import { SqliteDriverQueryable } from './driver-queryable.ts'
import { migrate } from './migrate.ts'
import { openDatabase } from './open-database.ts'
import type { Queryable } from './queryable.ts'
import { schemaSql } from './schema.ts'
import { splitStatements } from './split-statements.ts'

const at = '2025-03-02T09:00:00.000Z'
const later = '2025-03-02T10:00:00.000Z'

/** Tables as earlier versions made them, with data from then. */
const shapes = {
  'with tasks and one note for each vesk': `
    CREATE TABLE workspaces (id TEXT PRIMARY KEY, name TEXT NOT NULL, sort_order INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
    CREATE TABLE resources (id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE,
      kind TEXT NOT NULL CHECK (kind IN ('app', 'file', 'url')), target TEXT NOT NULL, label TEXT NOT NULL,
      sort_order INTEGER NOT NULL DEFAULT 0);
    CREATE TABLE tasks (id TEXT PRIMARY KEY, title TEXT NOT NULL,
      workspace_id TEXT REFERENCES workspaces(id) ON DELETE SET NULL, done INTEGER NOT NULL DEFAULT 0,
      completed_at TEXT, created_at TEXT NOT NULL);
    CREATE TABLE notes (workspace_id TEXT PRIMARY KEY REFERENCES workspaces(id), body TEXT NOT NULL,
      updated_at TEXT NOT NULL);
    CREATE TABLE sessions (id TEXT PRIMARY KEY, workspace_id TEXT REFERENCES workspaces(id) ON DELETE SET NULL,
      workspace_name TEXT NOT NULL, started_at TEXT NOT NULL, stopped_at TEXT, log TEXT,
      status TEXT NOT NULL CHECK (status IN ('active', 'completed', 'discarded')));
    CREATE TABLE calendar_sync (session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
      status TEXT NOT NULL, calendar_event_id TEXT, attempts INTEGER NOT NULL DEFAULT 0, last_error TEXT,
      last_attempt_at TEXT, synced_at TEXT);

    INSERT INTO workspaces VALUES ('vesk', 'Study', 0, '${at}', '${at}');
    INSERT INTO resources VALUES ('r', 'vesk', 'url', 'https://example.com', 'Page', 0);
    INSERT INTO tasks VALUES ('done', 'Read', 'vesk', 1, '${later}', '${at}'), ('open', 'Write', NULL, 0, NULL, '${at}');
    INSERT INTO notes VALUES ('vesk', 'Remember', '${later}');
    INSERT INTO sessions VALUES ('s', 'vesk', 'Study', '${at}', '${later}', 'Read a lot', 'completed');
    INSERT INTO calendar_sync (session_id, status, calendar_event_id) VALUES ('s', 'synced', 'event');`,

  'with items, before devices had ids': `
    CREATE TABLE workspaces (id TEXT PRIMARY KEY, name TEXT NOT NULL, sort_order INTEGER NOT NULL DEFAULT 0,
      rhythm TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
    CREATE TABLE "items" (id TEXT PRIMARY KEY, kind TEXT NOT NULL CHECK (kind IN ('task', 'note')),
      title TEXT NOT NULL, body TEXT, workspace_id TEXT references workspaces (id) on delete set null,
      done INTEGER NOT NULL DEFAULT 0, completed_at TEXT, due_date TEXT, start_time TEXT, end_time TEXT,
      recur TEXT, calendar_event_id TEXT, calendar_dirty INTEGER NOT NULL DEFAULT 0, created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL, deleted_at TEXT);
    CREATE INDEX items_of_their_time ON items (title);
    CREATE TABLE item_completions (id TEXT PRIMARY KEY,
      item_id TEXT NOT NULL REFERENCES items(id) ON DELETE CASCADE, completed_at TEXT NOT NULL);
    CREATE TRIGGER dirty_item_projections_before_workspace_delete BEFORE DELETE ON workspaces BEGIN
      UPDATE items SET calendar_dirty = 1 WHERE workspace_id = OLD.id; END;
    CREATE TRIGGER items_of_their_time_too AFTER INSERT ON items BEGIN
      UPDATE items SET calendar_dirty = CASE WHEN NEW.due_date IS NULL THEN 0 ELSE 1 END WHERE id = NEW.id; END;

    INSERT INTO workspaces VALUES ('vesk', 'Study', 0, NULL, '${at}', '${at}');
    INSERT INTO items (id, kind, title, workspace_id, due_date, start_time, created_at, updated_at) VALUES
      ('dated', 'task', 'Read', 'vesk', '2025-03-02', '09:00', '${at}', '${at}'),
      ('undated', 'task', 'Write', 'vesk', NULL, '09:00', '${at}', '${at}');
    INSERT INTO item_completions VALUES ('first', 'dated', '2025-03-02T12:00:00.000Z'),
      ('again', 'dated', '2025-03-02T12:30:00.000Z'), ('next', 'dated', '2025-03-04T12:00:00.000Z');`,

  'with devices, before references waited for the commit': `
    CREATE TABLE workspaces (id TEXT PRIMARY KEY, name TEXT NOT NULL, sort_order INTEGER NOT NULL DEFAULT 0,
      rhythm TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL, deleted_at TEXT);
    CREATE TABLE sessions (id TEXT PRIMARY KEY, workspace_id TEXT REFERENCES workspaces(id) ON DELETE SET NULL,
      workspace_name TEXT NOT NULL, started_at TEXT NOT NULL, stopped_at TEXT, log TEXT,
      status TEXT NOT NULL CHECK (status IN ('active', 'completed', 'discarded')), origin_device_id TEXT);
    CREATE TABLE calendar_sync (session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE,
      status TEXT NOT NULL, calendar_event_id TEXT, attempts INTEGER NOT NULL DEFAULT 0, last_error TEXT,
      last_attempt_at TEXT, synced_at TEXT, title_dirty INTEGER NOT NULL DEFAULT 0);
    CREATE TABLE kv (key TEXT PRIMARY KEY, value TEXT NOT NULL);

    INSERT INTO kv VALUES ('deviceId', 'this-device');
    INSERT INTO workspaces VALUES ('vesk', 'Study', 0, NULL, '${at}', '${at}', NULL);
    INSERT INTO sessions VALUES ('mine', 'vesk', 'Study', '${at}', '${later}', NULL, 'completed', NULL),
      ('theirs', NULL, 'Gone', '${at}', '${later}', NULL, 'discarded', 'other-device');
    INSERT INTO calendar_sync (session_id, status, title_dirty) VALUES ('mine', 'pending', 1);`,
}

let file: string
beforeEach(() => {
  file = join(folderForTest(), 'orvanel.sqlite')
})

function make(shape: keyof typeof shapes) {
  const old = new Database(file)
  old.exec(shapes[shape])
  old.close()
}

/** Opens the account's database, reads from it, and closes it. */
async function opened<Seen>(look: (db: Queryable) => Promise<Seen>): Promise<Seen> {
  const account = await openTestAccount(file)
  try {
    return await look(account.db)
  } finally {
    await account.end()
  }
}

/** Every definition and every row, except those of the sync client's own tables. */
async function everything(db: Queryable) {
  const schema = await db.getAll<{ type: string; name: string; sql: string }>(
    "SELECT type, name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY type, name",
  )
  const rows: Record<string, Record<string, unknown>[]> = {}
  for (const { type, name } of schema) {
    if (type === 'table' && (!name.startsWith('ps_') || name === 'ps_crud')) {
      rows[name] = await db.getAll(`SELECT * FROM ${name}`)
    }
  }
  return { schema, rows }
}

const SHAPES = Object.keys(shapes) as (keyof typeof shapes)[]

test.each(SHAPES)(
  'a database %s has the shape of a new one, and stays as it is at the next opening',
  async shape => {
    const columns = async (db: Queryable) =>
      db.getAll(`SELECT t.name AS "table", c.name FROM sqlite_master t, pragma_table_info(t.name) c
                  WHERE t.type = 'table' AND t.name NOT LIKE 'ps_%' ORDER BY t.name, c.name`)
    const fresh = await openTestAccount()
    const expected = await columns(fresh.db)
    await fresh.end()

    make(shape)
    const first = await opened(async db => {
      expect(await columns(db)).toEqual(expected)
      const immediate = await db.getAll(
        "SELECT name FROM sqlite_master WHERE sql LIKE '%REFERENCES%' AND sql NOT LIKE '%DEFERRABLE%'",
      )
      expect(immediate).toEqual([])
      expect(await db.getAll('PRAGMA foreign_key_check')).toEqual([])
      return everything(db)
    })
    expect(await opened(everything)).toEqual(first)
  },
)

test.each(SHAPES)('a database %s keeps its rows, indexes and triggers', async shape => {
  make(shape)
  const old = new SqliteDriverQueryable(new Database(file))
  const before = await everything(old)
  await old.close()
  const after = await opened(everything)

  const attached = before.schema.filter(({ type, name }) => type !== 'table' && !name.startsWith('dirty_'))
  expect(after.schema).toEqual(expect.arrayContaining(attached))
  // Except for what is changed on purpose, which the tests below check.
  const { tasks: _tasks, notes: _notes, ...tables } = before.rows
  const changed: Record<string, object> = {
    undated: { start_time: null },
    mine: { origin_device_id: 'this-device' },
  }
  for (const [table, rows] of Object.entries(tables)) {
    const kept = rows.filter(({ id }) => id !== 'again').map(row => ({ ...row, ...changed[String(row.id)] }))
    expect(after.rows[table], table).toMatchObject(kept)
  }
})

test.each(SHAPES)(
  'a database %s ends up the same after whichever statement its opening broke off',
  async shape => {
    async function open(db: Queryable) {
      for (const statement of splitStatements(schemaSql)) await db.execute(statement)
      await migrate(db)
      await ensureDeferredForeignKeys(db)
    }
    async function outcome(brokenAt: number) {
      const db = new SqliteDriverQueryable(new Database(':memory:'))
      await db.executeScript(shapes[shape])
      const { execute } = SqliteDriverQueryable.prototype
      let statements = 0
      db.execute = async (sql, params) => {
        await execute.call(db, sql, params)
        if (++statements === brokenAt) throw new Error('broken off')
      }
      if (brokenAt) await expect(open(db)).rejects.toThrow('broken off')
      await open(db)
      const state = JSON.stringify(await everything(db)).replaceAll(await ensureDeviceId(db), 'this-device')
      await db.close()
      return { statements, state }
    }

    const whole = await outcome(0)
    for (let at = 1; at <= whole.statements; at++)
      expect((await outcome(at)).state, `${at}`).toBe(whole.state)
  },
)

test('tasks that cannot become items stay in their table, and opening reports an error', async () => {
  make('with tasks and one note for each vesk')
  const old = new Database(file)
  old.exec(`DROP TABLE tasks;
    CREATE TABLE tasks (id, title, workspace_id, done, completed_at, created_at);
    INSERT INTO tasks VALUES ('whole', 'Read', NULL, 0, NULL, '${at}'), ('untitled', NULL, NULL, 0, NULL, '${at}')`)
  old.close()
  using said = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { rows } = await opened(everything)
  expect(said.mock.calls).toEqual([['tasks → items: 1건이 옮겨지지 않아 tasks를 남겨둡니다']])
  expect(rows).toMatchObject({ tasks: { length: 2 }, items: [{ id: 'whole' }, { id: 'vesk' }] })
})

describe('what an older database held', () => {
  test('tasks and notes become items, and their tables are dropped', async () => {
    make('with tasks and one note for each vesk')
    await opened(async db => {
      expect(
        await db.getAll(
          'SELECT id, kind, title, body, workspace_id, done, completed_at, updated_at FROM items ORDER BY id',
        ),
      ).toEqual([
        {
          id: 'done',
          kind: 'task',
          title: 'Read',
          body: null,
          workspace_id: 'vesk',
          done: 1,
          completed_at: later,
          updated_at: later,
        },
        {
          id: 'open',
          kind: 'task',
          title: 'Write',
          body: null,
          workspace_id: null,
          done: 0,
          completed_at: null,
          updated_at: at,
        },
        {
          id: 'vesk',
          kind: 'note',
          title: '',
          body: 'Remember',
          workspace_id: 'vesk',
          done: 0,
          completed_at: null,
          updated_at: later,
        },
      ])
      expect(await db.getAll("SELECT name FROM sqlite_master WHERE name IN ('tasks', 'notes')")).toEqual([])
      expect(await db.getAll('SELECT session_id, calendar_event_id, delete_owed FROM calendar_sync')).toEqual(
        [{ session_id: 's', calendar_event_id: 'event', delete_owed: 0 }],
      )
    })
  })

  test('a time without a date is removed, one completion a day remains, and indexes and triggers survive', async () => {
    make('with items, before devices had ids')
    await opened(async db => {
      expect(await db.getAll('SELECT id, start_time FROM items ORDER BY id')).toEqual([
        { id: 'dated', start_time: '09:00' },
        { id: 'undated', start_time: null },
      ])
      expect(await db.getAll('SELECT id FROM item_completions ORDER BY id')).toEqual([
        { id: 'first' },
        { id: 'next' },
      ])
      const same = db.execute(
        "INSERT INTO item_completions SELECT 'other', item_id, completed_at, round FROM item_completions WHERE id = 'first'",
      )
      await expect(same).rejects.toThrow('UNIQUE')
      expect(
        await db.getAll(
          "SELECT name FROM sqlite_master WHERE name LIKE '%of_their_time%' OR name LIKE 'dirty%' ORDER BY name",
        ),
      ).toEqual([{ name: 'items_of_their_time' }, { name: 'items_of_their_time_too' }])
    })
  })

  test('sessions without a device belong to this one', async () => {
    make('with devices, before references waited for the commit')
    await opened(async db => {
      expect(await db.getAll('SELECT id, origin_device_id FROM sessions ORDER BY id')).toEqual([
        { id: 'mine', origin_device_id: 'this-device' },
        { id: 'theirs', origin_device_id: 'other-device' },
      ])
      expect(await db.getAll('SELECT session_id, title_dirty FROM calendar_sync')).toEqual([
        { session_id: 'mine', title_dirty: 1 },
      ])
      const stray = db.execute("INSERT INTO calendar_sync (session_id, status) VALUES ('nowhere', 'pending')")
      await expect(stray).rejects.toThrow('FOREIGN KEY')
    })
  })

  test('a reference that is already broken keeps the database as it was', async () => {
    make('with devices, before references waited for the commit')
    const old = new Database(file)
    old.pragma('foreign_keys = OFF')
    old.exec("INSERT INTO calendar_sync (session_id, status) VALUES ('nowhere', 'pending')")
    old.close()
    await expect(openTestAccount(file)).rejects.toThrow('지연 FK 재구성: 1건의 참조가 깨졌습니다')
    const kept = new Database(file)
    expect(
      kept.prepare("SELECT sql FROM sqlite_master WHERE name = 'calendar_sync'").get(),
    ).not.toMatchObject({
      sql: expect.stringContaining('DEFERRABLE'),
    })
    expect(kept.prepare('SELECT count(*) AS n FROM calendar_sync').get()).toEqual({ n: 2 })
    kept.close()
  })
})

test('device-only tasks in progress or waiting get the states of their vesk, once', async () => {
  const add = (db: Queryable, id: string, vesk: string | null, progress: string | null) =>
    db.execute(
      `INSERT INTO items (id, kind, title, workspace_id, progress, state_id, created_at, updated_at)
       VALUES (?, 'task', '', ?, ?, 'stale', '', '')`,
      [id, vesk, progress],
    )
  const before = await openDatabase(file)
  await before.execute(`INSERT INTO workspaces (id, name, created_at, updated_at)
                        VALUES ('waits', '', '1', ''), ('works', '', '2', '')`)
  await add(before, 'a', 'waits', 'waiting')
  await add(before, 'b', 'waits', 'in_progress')
  await add(before, 'c', 'works', 'in_progress')
  await add(before, 'd', null, 'in_progress')
  await before.execute("DELETE FROM kv WHERE key = 'migration:task-states-v1'")
  await before.close()

  const db = await openDatabase(file)
  expect(
    await db.getAll(
      'SELECT id, workspace_id, name, created_at FROM task_states ORDER BY workspace_id, sort_order',
    ),
  ).toEqual([
    { id: defaultStateId('waits', 'in_progress'), workspace_id: 'waits', name: '진행 중', created_at: '1' },
    { id: defaultStateId('waits', 'waiting'), workspace_id: 'waits', name: '대기', created_at: '1' },
    { id: defaultStateId('works', 'in_progress'), workspace_id: 'works', name: '진행 중', created_at: '2' },
  ])
  expect(await db.getAll('SELECT id, state_id FROM items ORDER BY id')).toEqual([
    { id: 'a', state_id: defaultStateId('waits', 'waiting') },
    { id: 'b', state_id: defaultStateId('waits', 'in_progress') },
    { id: 'c', state_id: defaultStateId('works', 'in_progress') },
    { id: 'd', state_id: null },
  ])
  await db.execute('DELETE FROM task_states')
  await db.close()
  const again = await openDatabase(file)
  expect(await again.getAll('SELECT * FROM task_states')).toEqual([])
  await again.close()
})
