import type { Queryable } from './queryable.ts'

/** Creates the tables of activity recording, which never leave the device. */
export function migrateActivity(db: Queryable): Promise<void> {
  return db.executeScript(`
    CREATE TABLE IF NOT EXISTS local_activity (
      id TEXT PRIMARY KEY,
      session_id TEXT NOT NULL,
      device_id TEXT NOT NULL,
      segment_start TEXT,
      started_at INTEGER NOT NULL,
      ended_at INTEGER NOT NULL,
      app_id TEXT,
      app_name TEXT,
      window_id TEXT,
      title TEXT,
      url TEXT,
      source TEXT NOT NULL,
      reason TEXT,
      idle INTEGER NOT NULL,
      CHECK (ended_at >= started_at)
    );
    CREATE INDEX IF NOT EXISTS local_activity_time ON local_activity (ended_at);
    CREATE INDEX IF NOT EXISTS local_activity_session ON local_activity (session_id);

    CREATE TABLE IF NOT EXISTS local_activity_content (
      id TEXT PRIMARY KEY,
      activity_id TEXT NOT NULL,
      observed_at INTEGER NOT NULL,
      fingerprint TEXT NOT NULL,
      status TEXT NOT NULL,
      body TEXT NOT NULL,
      selection TEXT NOT NULL,
      truncated INTEGER NOT NULL,
      UNIQUE (activity_id, fingerprint)
    );
    CREATE INDEX IF NOT EXISTS local_activity_content_time ON local_activity_content (observed_at);
  `)
}
