/** The kinds of rows that have events, and their tables. */
export const TABLE_OF_KIND = { session: 'sessions', item: 'items', timebox: 'task_timeboxes' } as const

export type Kind = keyof typeof TABLE_OF_KIND

// Not OR IGNORE: the statement that fires a trigger overrides its conflict policy.
const noteChange = (kind: string, table: string, event: string, row: string) => `
  CREATE TRIGGER IF NOT EXISTS ${table}_calendar_${event.toLowerCase()} AFTER ${event} ON ${table}
  WHEN ${row}.user_id IN (SELECT user_id FROM calendar_accounts) BEGIN
    INSERT INTO calendar_changes VALUES (${row}.user_id, '${kind}', ${row}.id) ON CONFLICT DO NOTHING;
  END;`

/** The columns that an event shows, by their names in `Former`. */
const SHOWN_COLUMNS: Record<Kind, Record<string, string>> = {
  session: { title: 'workspace_name', description: 'log', status: 'status' },
  item: { title: 'title', date: 'due_date', startTime: 'start_time', endTime: 'end_time' },
  timebox: { start: 'start_at', end: 'end_at' },
}

function noteFormer(kind: Kind, table: string): string {
  const columns = Object.entries(SHOWN_COLUMNS[kind])
  const changed = columns.map(([, column]) => `new.${column} IS NOT old.${column}`).join(' OR ')
  const values = columns.map(([name, column]) => `'${name}', old.${column}`).join(', ')
  return `
  CREATE TRIGGER IF NOT EXISTS ${table}_calendar_former AFTER UPDATE ON ${table}
  WHEN (${changed}) AND NOT EXISTS (
    SELECT 1 FROM calendar_settings WHERE user_id = old.user_id AND key = 'audits' AND value ->> 'nextAt' IS NULL
  ) BEGIN
    INSERT INTO calendar_former VALUES (old.user_id, '${kind}', old.id, json_object(${values})) ON CONFLICT DO NOTHING;
  END;
  CREATE TRIGGER IF NOT EXISTS ${table}_calendar_former_delete AFTER DELETE ON ${table} BEGIN
    DELETE FROM calendar_former WHERE user_id = old.user_id AND kind = '${kind}' AND id = old.id;
  END;`
}

/**
 * The tables that the calendar server adds to the cloud's database. `google` is the id of the OAuth client:
 * the stand-in and the real Google have separate grants and event ids.
 */
export const CALENDAR_SCHEMA = `
  -- The accounts whose calendar has moved here, and the Google for which their changes were last collected.
  CREATE TABLE IF NOT EXISTS calendar_accounts (user_id TEXT PRIMARY KEY, google TEXT NOT NULL) STRICT;

  CREATE TABLE IF NOT EXISTS calendar_settings (
    user_id TEXT NOT NULL,
    google TEXT NOT NULL,
    key TEXT NOT NULL,
    value TEXT NOT NULL,
    PRIMARY KEY (user_id, google, key)
  ) STRICT;

  -- Uploaded rows that haven't been compared with their events yet.
  CREATE TABLE IF NOT EXISTS calendar_changes (
    user_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    UNIQUE (user_id, kind, id)
  ) STRICT;

  -- Earlier values of rows, kept until the last audit. They distinguish outdated events from those edited in
  -- Google.
  CREATE TABLE IF NOT EXISTS calendar_former (
    user_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    shown TEXT NOT NULL,
    PRIMARY KEY (user_id, kind, id, shown)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS calendar_events (
    user_id TEXT NOT NULL,
    google TEXT NOT NULL,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    event_id TEXT,
    wanted TEXT, -- JSON of what the event should show, 'null' for no event; NULL until the row is uploaded
    written TEXT, -- the same for what was last written, without the fields whose write may have failed
    owed_since INTEGER, -- NULL when nothing has to be written
    failures INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (user_id, google, kind, id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS calendar_events_owed ON calendar_events (user_id, google, failures, owed_since DESC)
    WHERE owed_since IS NOT NULL;

  CREATE INDEX IF NOT EXISTS task_timeboxes_item ON task_timeboxes (user_id, item_id);
  ${Object.entries(TABLE_OF_KIND)
    .flatMap(([kind, table]) => [
      noteChange(kind, table, 'INSERT', 'new'),
      noteChange(kind, table, 'UPDATE', 'new'),
      noteChange(kind, table, 'DELETE', 'old'),
      noteFormer(kind as Kind, table),
    ])
    .join('')}
`
