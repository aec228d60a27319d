import { migrateActivity } from './activity-schema.ts'
import { indexCalendarMarks } from './calendar-marks.ts'
import { ensureDeviceId } from './device-id.ts'
import { startItemChangeLog } from './item-changes.ts'
import type { Queryable } from './queryable.ts'

/**
 * Brings a database of any earlier version to the current shape. Every step recognises its own finished work,
 * so an interrupted run is simply repeated at the next open.
 */
export async function migrate(db: Queryable): Promise<void> {
  await addColumn(db, 'resources', 'args', 'TEXT')
  await addColumn(db, 'resources', 'open_on_start', 'INTEGER NOT NULL DEFAULT 1')
  await addColumn(db, 'workspaces', 'rhythm', 'TEXT')
  await moveTasksIntoItems(db)
  await moveNotesIntoItems(db)
  await addColumn(db, 'items', 'horizon', 'TEXT')
  await clearTimesWithoutDate(db)
  await ownership(db, await ensureDeviceId(db))
  for (const [table, column, declaration] of COLUMN_ADDITIONS) await addColumn(db, table, column, declaration)
  await addColumn(db, 'calendar_sync', 'log_dirty', 'INTEGER NOT NULL DEFAULT 0')
  await addColumn(db, 'calendar_sync', 'delete_owed', 'INTEGER NOT NULL DEFAULT 0')
  await migrateActivity(db)
  await addColumn(db, 'task_timeboxes', 'calendar_touched', 'INTEGER NOT NULL DEFAULT 1')
  await indexCalendarMarks(db)
  await db.executeScript(RECENT_INDEXES)
  // The periodic trash sweep would otherwise scan all items.
  await db.execute(
    'CREATE INDEX IF NOT EXISTS items_deleted ON items (deleted_at) WHERE deleted_at IS NOT NULL',
  )
  await startItemChangeLog(db)
}

/** A vesk's latest sessions and items, for the resume panel. */
const RECENT_INDEXES = `
  CREATE INDEX IF NOT EXISTS sessions_recent ON sessions (workspace_id, status, stopped_at);
  CREATE INDEX IF NOT EXISTS sessions_recent_groups ON sessions (status, stopped_at) WHERE group_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS items_recent ON items (workspace_id, updated_at, id);
`

const COLUMN_ADDITIONS = [
  ['items', 'state_id', 'TEXT'],
  ['items', 'tag_ids', 'TEXT'],
  ['images', 'tag_ids', 'TEXT'],
  [
    'workspaces',
    'todo_label',
    'TEXT CHECK (todo_label IS NULL OR length(trim(todo_label)) BETWEEN 1 AND 40)',
  ],
  [
    'workspaces',
    'done_label',
    'TEXT CHECK (done_label IS NULL OR length(trim(done_label)) BETWEEN 1 AND 40)',
  ],
  ['workspaces', 'hidden_fields', 'TEXT'],
  [
    'items',
    'note_category',
    "TEXT CHECK (note_category IS NULL OR note_category IN ('plan','meeting','decision','reference'))",
  ],
  ['items', 'deadline_date', 'TEXT'],
  ['items', 'section_id', 'TEXT'],
  ['items', 'note_origin', 'TEXT'],
  ['workspaces', 'group_id', 'TEXT'],
  ['sessions', 'group_id', 'TEXT'],
  ['sessions', 'segments', 'TEXT'],
  ['sessions', 'task_intervals', 'TEXT'],
  ['items', 'progress', "TEXT CHECK (progress IS NULL OR progress IN ('in_progress', 'waiting'))"],
  ['items', 'body_doc', 'TEXT'],
  ['sessions', 'discarded_at', 'TEXT'],
  ['items', 'priority', "TEXT CHECK (priority IS NULL OR priority IN ('high', 'medium', 'low'))"],
] as const

export async function addColumn(db: Queryable, table: string, column: string, declaration: string) {
  const columns = await db.getAll<{ name: string }>(`PRAGMA table_info(${table})`)
  if (columns.some(({ name }) => name === column)) return
  await db.execute(`ALTER TABLE ${table} ADD COLUMN ${column} ${declaration}`)
}

export async function hasTable(db: Queryable, name: string): Promise<boolean> {
  return (
    (await db.getOptional("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?", [name])) !== null
  )
}

/**
 * Another device may send such a row at any time. The index is normally empty, so that a start doesn't scan
 * all items.
 */
async function clearTimesWithoutDate(db: Queryable) {
  const timeWithoutDate = 'due_date IS NULL AND (start_time IS NOT NULL OR end_time IS NOT NULL)'
  await db.execute(
    `CREATE INDEX IF NOT EXISTS items_time_without_date ON items (id) WHERE ${timeWithoutDate}`,
  )
  await db.execute(
    `UPDATE items INDEXED BY items_time_without_date SET start_time = NULL, end_time = NULL
      WHERE ${timeWithoutDate}`,
  )
}

/** Keeps one completion for each item and day. Once the unique index exists, there can be no second one. */
async function dropRepeatedCompletions(db: Queryable) {
  if (await db.getOptional("SELECT 1 FROM sqlite_master WHERE name = 'item_completions_round'")) return
  await db.execute(
    `DELETE FROM item_completions
      WHERE rowid NOT IN (SELECT min(rowid) FROM item_completions GROUP BY item_id, round)`,
  )
  await db.execute('CREATE UNIQUE INDEX item_completions_round ON item_completions (item_id, round)')
}

/** Rows from before devices had ids belong to the device in whose database they are. */
async function ownership(db: Queryable, deviceId: string) {
  await addColumn(db, 'workspaces', 'deleted_at', 'TEXT')
  await addColumn(db, 'resources', 'origin_os', "TEXT NOT NULL DEFAULT 'macos'")
  await addColumn(db, 'resources', 'origin_device_id', 'TEXT')
  await addColumn(db, 'resources', 'local_target', 'TEXT')
  await addColumn(db, 'resources', 'local_args', 'TEXT')
  await db.execute('UPDATE resources SET origin_device_id = ? WHERE origin_device_id IS NULL', [deviceId])

  await addColumn(db, 'item_completions', 'round', 'TEXT')
  await db.execute(
    `UPDATE item_completions
        SET round = coalesce(date(completed_at, 'localtime'), substr(completed_at, 1, 10))
      WHERE round IS NULL`,
  )
  await dropRepeatedCompletions(db)

  await addColumn(db, 'sessions', 'origin_device_id', 'TEXT')
  await db.execute('UPDATE sessions SET origin_device_id = ? WHERE origin_device_id IS NULL', [deviceId])
  await db.execute('CREATE INDEX IF NOT EXISTS sessions_device ON sessions (origin_device_id, status)')

  await addColumn(db, 'calendar_sync', 'title_dirty', 'INTEGER NOT NULL DEFAULT 0')
  await db.execute('DROP TRIGGER IF EXISTS dirty_item_projections_before_workspace_delete')
}

async function moveTasksIntoItems(db: Queryable) {
  if (!(await hasTable(db, 'tasks'))) return
  await db.execute(
    `INSERT OR IGNORE INTO items
       (id, kind, title, body, workspace_id, done, completed_at, calendar_dirty, created_at, updated_at, deleted_at)
     SELECT id, 'task', title, NULL, workspace_id, done, completed_at, 0,
            created_at, coalesce(completed_at, created_at), NULL
       FROM tasks`,
  )
  const left = await count(db, 'SELECT count(*) AS n FROM tasks WHERE id NOT IN (SELECT id FROM items)')
  if (left) console.error(`tasks → items: ${left}건이 옮겨지지 않아 tasks를 남겨둡니다`)
  else await db.execute('DROP TABLE tasks')
}

/** A workspace once had one note of its own; the note keeps the workspace's id. */
async function moveNotesIntoItems(db: Queryable) {
  if (!(await hasTable(db, 'notes'))) return
  await db.execute(
    `INSERT OR IGNORE INTO items
       (id, kind, title, body, workspace_id, done, calendar_dirty, created_at, updated_at, deleted_at)
     SELECT workspace_id, 'note', '', body, workspace_id, 0, 0, updated_at, updated_at, NULL
       FROM notes`,
  )
  const left = await count(
    db,
    'SELECT count(*) AS n FROM notes WHERE workspace_id NOT IN (SELECT id FROM items)',
  )
  if (left) console.error(`메모 → 노트: ${left}건이 옮겨지지 않아 notes를 남겨둡니다`)
  else await db.execute('DROP TABLE notes')
}

async function count(db: Queryable, sql: string): Promise<number> {
  return (await db.getOptional<{ n: number }>(sql))?.n ?? 0
}
