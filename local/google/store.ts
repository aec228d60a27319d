import { randomBytes } from 'node:crypto'
import { Sqlite } from '../cloud/sqlite.ts'

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS client (secret TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS accounts (
    email TEXT PRIMARY KEY, sub TEXT NOT NULL, name TEXT NOT NULL, time_zone TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS codes (code TEXT PRIMARY KEY, consent TEXT NOT NULL, expires_at INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS refresh_tokens (token TEXT PRIMARY KEY, email TEXT NOT NULL, scope TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS access_tokens (
    token TEXT PRIMARY KEY, email TEXT NOT NULL, scope TEXT NOT NULL, expires_at INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS calendars (
    id TEXT PRIMARY KEY, summary TEXT NOT NULL, time_zone TEXT NOT NULL, made_by_client INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS calendar_list (
    email TEXT NOT NULL, calendar_id TEXT NOT NULL REFERENCES calendars ON DELETE CASCADE, entry TEXT NOT NULL,
    PRIMARY KEY (email, calendar_id));
  CREATE TABLE IF NOT EXISTS events (
    calendar_id TEXT NOT NULL REFERENCES calendars ON DELETE CASCADE, id TEXT NOT NULL, master_id TEXT,
    starts_at INTEGER NOT NULL,
    ends_at INTEGER, -- null for a series
    event TEXT NOT NULL,
    PRIMARY KEY (calendar_id, id));
  CREATE INDEX IF NOT EXISTS exceptions ON events (calendar_id, master_id);
`

/** All data of the stand-in: in a file of the folder, or in memory without one. */
export class GoogleStore extends Sqlite {
  readonly clientSecret: string

  constructor(folder?: string) {
    super(folder ? { folder, name: 'google.sqlite' } : undefined, SCHEMA)
    this.run(
      'INSERT INTO client SELECT ? WHERE NOT EXISTS (SELECT 1 FROM client)',
      randomBytes(24).toString('base64url'),
    )
    this.clientSecret = String(this.get('SELECT secret FROM client')?.secret)
  }
}
