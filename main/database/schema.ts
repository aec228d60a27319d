/**
 * Every table of a profile database. The script runs at each open, on new files and on files of any earlier
 * version: each statement may run again, and none names a column that an older table may still lack (those
 * columns, and the indexes over them, come from `migrate`).
 *
 * References are checked at the commit, since device sync writes rows in whatever order they arrive.
 */
export const schemaSql = `
PRAGMA journal_mode = WAL;
PRAGMA foreign_keys = ON;

CREATE TABLE IF NOT EXISTS workspace_groups (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE TABLE IF NOT EXISTS workspaces (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  sort_order INTEGER NOT NULL DEFAULT 0,
  -- No longer used here; still synced for devices that read it.
  rhythm TEXT,
  group_id TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE TABLE IF NOT EXISTS resources (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED,
  kind TEXT NOT NULL CHECK (kind IN ('app', 'file', 'url')),
  target TEXT NOT NULL,
  label TEXT NOT NULL,
  sort_order INTEGER NOT NULL DEFAULT 0,
  args TEXT,
  open_on_start INTEGER NOT NULL DEFAULT 1,
  origin_os TEXT NOT NULL DEFAULT 'macos' CHECK (origin_os IN ('macos', 'windows', 'android', 'ios')),
  origin_device_id TEXT NOT NULL,
  -- This device's own binding; never uploaded.
  local_target TEXT,
  local_args TEXT
);
CREATE INDEX IF NOT EXISTS resources_workspace ON resources (workspace_id, sort_order);

CREATE TABLE IF NOT EXISTS images (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED,
  storage_attempt TEXT NOT NULL,
  name TEXT NOT NULL CHECK (length(name) BETWEEN 1 AND 255),
  mime TEXT NOT NULL CHECK (mime IN ('image/png', 'image/jpeg', 'image/gif', 'image/webp')),
  width INTEGER NOT NULL CHECK (width BETWEEN 1 AND 20000),
  height INTEGER NOT NULL CHECK (height BETWEEN 1 AND 20000),
  bytes INTEGER NOT NULL CHECK (bytes BETWEEN 1 AND 33554432),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS images_workspace ON images (workspace_id);

CREATE TABLE IF NOT EXISTS items (
  id TEXT PRIMARY KEY,
  kind TEXT NOT NULL CHECK (kind IN ('task', 'note')),
  note_category TEXT CHECK (note_category IS NULL OR note_category IN ('plan','meeting','decision','reference')),
  title TEXT NOT NULL,
  body TEXT,
  body_doc TEXT,
  workspace_id TEXT REFERENCES workspaces(id) ON DELETE SET NULL DEFERRABLE INITIALLY DEFERRED,
  section_id TEXT,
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
  -- The stored state of this device's calendar event for the item; never uploaded.
  calendar_event_id TEXT,
  calendar_dirty INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS items_workspace ON items (workspace_id, created_at);
CREATE INDEX IF NOT EXISTS items_due ON items (due_date);

CREATE TABLE IF NOT EXISTS item_completions (
  id TEXT PRIMARY KEY,
  item_id TEXT NOT NULL REFERENCES items(id) ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED,
  completed_at TEXT NOT NULL,
  round TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS item_completions_item ON item_completions (item_id, completed_at);

CREATE TABLE IF NOT EXISTS sessions (
  id TEXT PRIMARY KEY,
  group_id TEXT,
  segments TEXT,
  task_intervals TEXT,
  workspace_id TEXT REFERENCES workspaces(id) ON DELETE SET NULL DEFERRABLE INITIALLY DEFERRED,
  workspace_name TEXT NOT NULL,
  started_at TEXT NOT NULL,
  stopped_at TEXT,
  log TEXT,
  status TEXT NOT NULL CHECK (status IN ('active', 'completed', 'discarded')),
  origin_device_id TEXT NOT NULL,
  discarded_at TEXT
);
CREATE INDEX IF NOT EXISTS sessions_status ON sessions (status);

CREATE TABLE IF NOT EXISTS calendar_sync (
  session_id TEXT PRIMARY KEY REFERENCES sessions(id) ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED,
  status TEXT NOT NULL CHECK (status IN ('pending', 'synced', 'failed')),
  calendar_event_id TEXT,
  attempts INTEGER NOT NULL DEFAULT 0,
  last_error TEXT,
  last_attempt_at TEXT,
  synced_at TEXT,
  title_dirty INTEGER NOT NULL DEFAULT 0,
  log_dirty INTEGER NOT NULL DEFAULT 0,
  delete_owed INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS calendar_sync_status ON calendar_sync (status);

-- Deleted sessions that may still have a calendar event, written by this device or by another one; never uploaded.
CREATE TABLE IF NOT EXISTS stray_events (
  session_id TEXT PRIMARY KEY,
  calendar_event_id TEXT
);

CREATE TABLE IF NOT EXISTS conflicts (
  id TEXT PRIMARY KEY,
  table_name TEXT NOT NULL,
  row_id TEXT NOT NULL,
  device_id TEXT NOT NULL,
  fields TEXT NOT NULL,
  theirs TEXT,
  mine TEXT NOT NULL,
  created_at TEXT NOT NULL,
  resolved_at TEXT
);

-- Whatever device sync moved to the trash, until it is known whether that came too late; never
-- uploaded.
CREATE TABLE IF NOT EXISTS late_trash (
  id TEXT PRIMARY KEY,
  binned TEXT NOT NULL,
  noticed_at TEXT
);

CREATE TABLE IF NOT EXISTS kv (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS rhythms (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  beats TEXT NOT NULL,
  repeat INTEGER NOT NULL DEFAULT 1 CHECK (repeat IN (0, 1)),
  advance TEXT NOT NULL DEFAULT 'manual' CHECK (advance IN ('manual', 'auto')),
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE TABLE IF NOT EXISTS task_sections (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED,
  name TEXT NOT NULL CHECK (length(trim(name)) BETWEEN 1 AND 120),
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS task_sections_workspace ON task_sections (workspace_id, sort_order);

CREATE TABLE IF NOT EXISTS vesk_cards (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED,
  kind TEXT NOT NULL CHECK (kind IN ('tasks', 'section', 'note', 'file', 'image', 'task_view', 'note_view')),
  ref_id TEXT,
  position TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT,
  CHECK ((kind = 'tasks') = (ref_id IS NULL))
);
CREATE INDEX IF NOT EXISTS vesk_cards_workspace ON vesk_cards (workspace_id, position);

CREATE TABLE IF NOT EXISTS task_timeboxes (
  id TEXT PRIMARY KEY,
  item_id TEXT NOT NULL REFERENCES items(id) ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED,
  start_at TEXT NOT NULL,
  end_at TEXT NOT NULL CHECK (end_at > start_at),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT,
  -- What this device knows of the calendar event it projected; never uploaded.
  calendar_event_id TEXT,
  calendar_signature TEXT
);
CREATE INDEX IF NOT EXISTS task_timeboxes_item ON task_timeboxes (item_id, start_at);

CREATE TABLE IF NOT EXISTS task_views (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  config TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE TABLE IF NOT EXISTS note_views (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  config TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);

CREATE TABLE IF NOT EXISTS task_states (
  id TEXT PRIMARY KEY,
  workspace_id TEXT NOT NULL REFERENCES workspaces(id) ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED,
  name TEXT NOT NULL CHECK (length(trim(name)) BETWEEN 1 AND 40),
  sort_order INTEGER NOT NULL DEFAULT 0,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS task_states_workspace ON task_states (workspace_id, sort_order);

CREATE TABLE IF NOT EXISTS tags (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL CHECK (length(trim(name)) BETWEEN 1 AND 40),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  deleted_at TEXT
);
`
