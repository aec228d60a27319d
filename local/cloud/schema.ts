import { AI_SCHEMA } from './ai/credits.ts'

/** The SQLSTATEs with which PostgreSQL would refuse the same errors; the app handles these classes differently. */
export const SQLSTATES: Record<string, string> = {
  SQLITE_CONSTRAINT_NOTNULL: '23502',
  SQLITE_CONSTRAINT_FOREIGNKEY: '23503',
  SQLITE_CONSTRAINT_UNIQUE: '23505',
  SQLITE_CONSTRAINT_PRIMARYKEY: '23505',
  SQLITE_CONSTRAINT_CHECK: '23514',
  SQLITE_CONSTRAINT_DATATYPE: '22P02',
}

/** Every table that devices share, and its sync stream. */
export const STREAM_OF_TABLE = {
  workspace_groups: 'planner',
  workspaces: 'planner',
  resources: 'planner',
  images: 'planner',
  items: 'planner',
  item_completions: 'planner',
  sessions: 'planner',
  conflicts: 'planner',
  rhythms: 'planner',
  task_sections: 'planner',
  task_timeboxes: 'planner',
  task_views: 'planner',
  note_views: 'planner',
  tags: 'planner',
  vesk_cards: 'vesk_cards',
  task_states: 'task_states',
} as const

export type PlannerTable = keyof typeof STREAM_OF_TABLE
export const PLANNER_TABLES = Object.keys(STREAM_OF_TABLE) as PlannerTable[]
export const STREAMS = [...new Set(Object.values(STREAM_OF_TABLE))]

const OWN_STATE = `
  CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;

  CREATE TABLE IF NOT EXISTS accounts (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL,
    name TEXT NOT NULL,
    created_at TEXT NOT NULL,
    closed INTEGER NOT NULL DEFAULT 0,
    tokens_valid_from INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS accounts_email ON accounts (email) WHERE closed = 0;

  CREATE TABLE IF NOT EXISTS sign_in_codes (
    code TEXT PRIMARY KEY,
    account_id TEXT NOT NULL,
    challenge TEXT NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS refresh_tokens (
    token TEXT PRIMARY KEY,
    session_id TEXT NOT NULL,
    account_id TEXT NOT NULL,
    replaced_by TEXT,
    replaced_at INTEGER
  ) STRICT;

  CREATE TABLE IF NOT EXISTS deletions (
    receipt TEXT PRIMARY KEY,
    account_id TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    state TEXT NOT NULL CHECK (state IN ('pending', 'deleted'))
  ) STRICT;

  CREATE TABLE IF NOT EXISTS objects (
    bucket TEXT NOT NULL,
    path TEXT NOT NULL,
    mime TEXT NOT NULL,
    bytes BLOB NOT NULL,
    PRIMARY KEY (bucket, path)
  ) STRICT;

  -- The API server's own data about a picture, beside its synced row. "size" is the sum of the three files.
  CREATE TABLE IF NOT EXISTS image_uploads (
    user_id TEXT NOT NULL,
    id TEXT NOT NULL,
    fingerprint TEXT NOT NULL,
    size INTEGER NOT NULL,
    PRIMARY KEY (user_id, id)
  ) STRICT, WITHOUT ROWID;

  -- When the server first found a picture in the trash.
  CREATE TABLE IF NOT EXISTS binned_images (
    user_id TEXT NOT NULL,
    id TEXT NOT NULL,
    deleted_at TEXT NOT NULL,
    found_at INTEGER NOT NULL,
    PRIMARY KEY (user_id, id)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS purged_images (
    user_id TEXT NOT NULL,
    id TEXT NOT NULL,
    PRIMARY KEY (user_id, id)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS image_quotas (
    user_id TEXT PRIMARY KEY,
    quota INTEGER NOT NULL,
    reserved INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE IF NOT EXISTS applied_transactions (
    user_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    tx_id INTEGER NOT NULL,
    PRIMARY KEY (user_id, device_id, tx_id)
  ) STRICT, WITHOUT ROWID;
`

const SYNC_STATE = `
  -- Changed rows that the sync service hasn't processed yet.
  CREATE TABLE IF NOT EXISTS changed_rows (
    user_id TEXT NOT NULL,
    table_name TEXT NOT NULL,
    row_id TEXT NOT NULL,
    UNIQUE (user_id, table_name, row_id)
  ) STRICT;

  CREATE TABLE IF NOT EXISTS buckets (
    name TEXT PRIMARY KEY,
    user_id TEXT NOT NULL,
    stream TEXT NOT NULL,
    last_op_id INTEGER NOT NULL DEFAULT 0,
    count INTEGER NOT NULL DEFAULT 0,
    checksum INTEGER NOT NULL DEFAULT 0
  ) STRICT;

  CREATE TABLE IF NOT EXISTS operations (
    op_id INTEGER PRIMARY KEY AUTOINCREMENT,
    bucket TEXT NOT NULL,
    op TEXT NOT NULL CHECK (op IN ('PUT', 'REMOVE', 'MOVE')),
    table_name TEXT,
    row_id TEXT,
    checksum INTEGER NOT NULL,
    data TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS operations_bucket ON operations (bucket, op_id);
  CREATE INDEX IF NOT EXISTS operations_row ON operations (row_id, bucket, table_name) WHERE row_id IS NOT NULL;

  CREATE TABLE IF NOT EXISTS write_checkpoints (
    user_id TEXT NOT NULL,
    client_id TEXT NOT NULL,
    asked INTEGER NOT NULL,
    reached INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (user_id, client_id)
  ) STRICT, WITHOUT ROWID;
`

const PARENT = 'DEFERRABLE INITIALLY DEFERRED'
const STAMPS = 'created_at TEXT NOT NULL, updated_at TEXT NOT NULL, deleted_at TEXT'
const inWorkspace = (onDelete: string) =>
  `FOREIGN KEY (user_id, workspace_id) REFERENCES workspaces (user_id, id) ${onDelete} ${PARENT}`
const ofItem = `FOREIGN KEY (user_id, item_id) REFERENCES items (user_id, id) ON DELETE CASCADE ${PARENT}`

const COLUMNS: Record<PlannerTable, string> = {
  workspace_groups: `name TEXT NOT NULL, sort_order INTEGER NOT NULL DEFAULT 0, ${STAMPS}`,
  workspaces: `
    name TEXT NOT NULL,
    sort_order INTEGER NOT NULL DEFAULT 0,
    rhythm TEXT,
    group_id TEXT,
    todo_label TEXT CHECK (todo_label IS NULL OR length(trim(todo_label)) BETWEEN 1 AND 40),
    done_label TEXT CHECK (done_label IS NULL OR length(trim(done_label)) BETWEEN 1 AND 40),
    hidden_fields TEXT,
    ${STAMPS}`,
  resources: `
    workspace_id TEXT NOT NULL,
    kind TEXT NOT NULL CHECK (kind IN ('app', 'file', 'url')),
    target TEXT NOT NULL,
    label TEXT NOT NULL,
    sort_order INTEGER NOT NULL DEFAULT 0,
    args TEXT,
    open_on_start INTEGER NOT NULL DEFAULT 1,
    origin_os TEXT NOT NULL DEFAULT 'macos' CHECK (origin_os IN ('macos', 'windows', 'android', 'ios')),
    origin_device_id TEXT NOT NULL,
    ${inWorkspace('ON DELETE CASCADE')}`,
  images: `
    workspace_id TEXT NOT NULL,
    storage_attempt TEXT NOT NULL,
    name TEXT NOT NULL CHECK (length(name) BETWEEN 1 AND 255),
    mime TEXT NOT NULL CHECK (mime IN ('image/png', 'image/jpeg', 'image/gif', 'image/webp')),
    width INTEGER NOT NULL CHECK (width BETWEEN 1 AND 20000),
    height INTEGER NOT NULL CHECK (height BETWEEN 1 AND 20000),
    bytes INTEGER NOT NULL CHECK (bytes BETWEEN 1 AND 33554432),
    tag_ids TEXT,
    ${STAMPS},
    ${inWorkspace('ON DELETE CASCADE')}`,
  items: `
    kind TEXT NOT NULL CHECK (kind IN ('task', 'note')),
    note_category TEXT
      CHECK (note_category IS NULL OR note_category IN ('plan', 'meeting', 'decision', 'reference')),
    title TEXT NOT NULL,
    body TEXT,
    body_doc TEXT,
    workspace_id TEXT,
    section_id TEXT,
    state_id TEXT,
    tag_ids TEXT,
    done INTEGER NOT NULL DEFAULT 0,
    completed_at TEXT,
    due_date TEXT,
    deadline_date TEXT,
    horizon TEXT,
    start_time TEXT,
    end_time TEXT,
    recur TEXT,
    progress TEXT CHECK (progress IS NULL OR progress IN ('in_progress', 'waiting')),
    priority TEXT CHECK (priority IS NULL OR priority IN ('high', 'medium', 'low')),
    note_origin TEXT,
    ${STAMPS},
    ${inWorkspace('')}`,
  item_completions: `
    item_id TEXT NOT NULL,
    completed_at TEXT NOT NULL,
    round TEXT NOT NULL,
    UNIQUE (user_id, item_id, round),
    ${ofItem}`,
  sessions: `
    group_id TEXT,
    segments TEXT,
    task_intervals TEXT,
    workspace_id TEXT,
    workspace_name TEXT NOT NULL,
    started_at TEXT NOT NULL,
    stopped_at TEXT,
    log TEXT,
    status TEXT NOT NULL CHECK (status IN ('active', 'completed', 'discarded')),
    origin_device_id TEXT NOT NULL,
    discarded_at TEXT,
    ${inWorkspace('')}`,
  conflicts: `
    table_name TEXT NOT NULL,
    row_id TEXT NOT NULL,
    device_id TEXT NOT NULL,
    fields TEXT NOT NULL,
    theirs TEXT,
    mine TEXT NOT NULL,
    created_at TEXT NOT NULL,
    resolved_at TEXT`,
  rhythms: `
    name TEXT NOT NULL,
    beats TEXT NOT NULL,
    repeat INTEGER NOT NULL DEFAULT 1 CHECK (repeat IN (0, 1)),
    advance TEXT NOT NULL DEFAULT 'manual' CHECK (advance IN ('manual', 'auto')),
    sort_order INTEGER NOT NULL DEFAULT 0,
    ${STAMPS}`,
  task_sections: `
    workspace_id TEXT NOT NULL,
    name TEXT NOT NULL CHECK (length(trim(name)) BETWEEN 1 AND 120),
    sort_order INTEGER NOT NULL DEFAULT 0,
    ${STAMPS},
    ${inWorkspace('ON DELETE CASCADE')}`,
  task_timeboxes: `
    item_id TEXT NOT NULL,
    start_at TEXT NOT NULL,
    end_at TEXT NOT NULL,
    ${STAMPS},
    CHECK (end_at > start_at),
    ${ofItem}`,
  task_views: `name TEXT NOT NULL, config TEXT NOT NULL, ${STAMPS}`,
  note_views: `name TEXT NOT NULL, config TEXT NOT NULL, ${STAMPS}`,
  tags: `name TEXT NOT NULL CHECK (length(trim(name)) BETWEEN 1 AND 40), ${STAMPS}`,
  vesk_cards: `
    workspace_id TEXT NOT NULL,
    kind TEXT NOT NULL
      CHECK (kind IN ('tasks', 'section', 'note', 'file', 'image', 'task_view', 'note_view')),
    ref_id TEXT,
    position TEXT NOT NULL,
    ${STAMPS},
    CHECK ((kind = 'tasks') = (ref_id IS NULL)),
    ${inWorkspace('ON DELETE CASCADE')}`,
  task_states: `
    workspace_id TEXT NOT NULL,
    name TEXT NOT NULL CHECK (length(trim(name)) BETWEEN 1 AND 40),
    sort_order INTEGER NOT NULL DEFAULT 0,
    ${STAMPS},
    ${inWorkspace('ON DELETE CASCADE')}`,
}

/** Not INSERT OR IGNORE: inside a trigger, the conflict policy of the outer statement would override it. */
const noteChange = (table: PlannerTable, event: string, row: string) => `
  DROP TRIGGER IF EXISTS ${table}_${event.toLowerCase()};
  CREATE TRIGGER ${table}_${event.toLowerCase()} AFTER ${event} ON ${table} BEGIN
    INSERT INTO changed_rows VALUES (${row}.user_id, '${table}', ${row}.id) ON CONFLICT DO NOTHING;
  END;`

/** All of the cloud's tables. The primary key of a shared row begins with its owner, so that accounts can't collide. */
export const SCHEMA = `
  ${OWN_STATE}
  ${AI_SCHEMA}
  ${SYNC_STATE}
  ${PLANNER_TABLES.map(
    table => `
  CREATE TABLE IF NOT EXISTS ${table} (
    user_id TEXT NOT NULL,
    id TEXT NOT NULL,
    ${COLUMNS[table]},
    PRIMARY KEY (user_id, id)
  ) STRICT;
  ${noteChange(table, 'INSERT', 'new')}
  ${noteChange(table, 'UPDATE', 'new')}
  ${noteChange(table, 'DELETE', 'old')}`,
  ).join('\n')}

  -- ON DELETE SET NULL would clear the whole foreign key, including the owner.
  CREATE TRIGGER IF NOT EXISTS workspaces_release BEFORE DELETE ON workspaces BEGIN
    UPDATE items SET workspace_id = NULL WHERE user_id = old.user_id AND workspace_id = old.id;
    UPDATE sessions SET workspace_id = NULL WHERE user_id = old.user_id AND workspace_id = old.id;
  END;
`
