import Database from 'better-sqlite3'
import { SqliteDriverQueryable } from './driver-queryable.ts'
import { migrate } from './migrate.ts'
import type { Queryable } from './queryable.ts'
import { schemaSql } from './schema.ts'

/** A fresh profile database with the full schema, for tests: in memory, or in the file given. */
export async function openTestDatabase(file = ':memory:'): Promise<Queryable> {
  const db = new SqliteDriverQueryable(new Database(file))
  await db.executeScript(schemaSql)
  await migrate(db)
  // The sync client's queue of uploads. Nothing is queued here.
  await db.execute('CREATE TABLE IF NOT EXISTS ps_crud (id INTEGER PRIMARY KEY, data TEXT, tx_id INTEGER)')
  return db
}
