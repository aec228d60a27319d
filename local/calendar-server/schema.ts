/** The kinds of rows that have events, and their tables. */
export const TABLE_OF_KIND = { session: 'sessions', item: 'items', timebox: 'task_timeboxes' } as const

export type Kind = keyof typeof TABLE_OF_KIND

// Not OR IGNORE: the statement that fires a trigger overrides its conflict policy.
const noteChange = (kind: string, table: string, event: string, row: string) => `
  CREATE TRIGGER IF NOT EXISTS ${table}_calendar_${event.toLowerCase()} AFTER ${event} ON ${table}
  WHEN ${row}.user_id IN (SELECT user_id FROM calendar_accounts) BEGIN
    INSERT INTO calendar_changes VALUES (${row}.user_id, '${kind}', ${row}.id) ON CONFLICT DO NOTHING;
  END;`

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

  CREATE TABLE IF NOT EXISTS calendar_events (
    user_id TEXT NOT NULL,
    google TEXT NOT NULL,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    event_id TEXT,
    wanted TEXT, -- JSON of what the event should show, 'null' for no event; NULL until its row is compared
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
      // An earlier version stored old titles and times.
      `DROP TRIGGER IF EXISTS ${table}_calendar_former; DROP TRIGGER IF EXISTS ${table}_calendar_former_delete;`,
    ])
    .join('')}
  DROP TABLE IF EXISTS calendar_former;
`
