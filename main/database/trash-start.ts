import { mkdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { SqliteKvRepo } from './kv.ts'
import type { Queryable } from './queryable.ts'

/** The instant from which this database's trash counts. */
export const TRASH_STARTED_KEY = 'trash:startedAt'

export interface TrashStartDeps {
  kv: SqliteKvRepo
  db: Queryable
  backupPath: string
  now(): Date
}

/** The path for the copy of a profile, which is named after the profile's folder. */
export const trashBackupPath = (userData: string, profile: string): string =>
  join(userData, 'backups', `trash-start-${profile}.sqlite`)

/** Where the backup is written before it is renamed. */
export const unfinishedBackup = (backupPath: string): string => `${backupPath}.tmp`

/**
 * The instant from which the trash counts. The first call copies the whole database first, since only
 * emptying the trash ever deletes for good. Null when there is no copy: then nothing may be purged.
 */
export async function trashSince({ kv, db, backupPath, now }: TrashStartDeps): Promise<string | null> {
  const stored = await kv.get(TRASH_STARTED_KEY)
  if (stored) return stored
  const unfinished = unfinishedBackup(backupPath)
  try {
    mkdirSync(dirname(backupPath), { recursive: true, mode: 0o700 })
    if (statSync(backupPath, { throwIfNoEntry: false })?.size) throw new Error(`${backupPath} already exists`)
    // SQLite writes into the existing empty file and keeps its mode, so that other users can never read the copy.
    rmSync(unfinished, { force: true })
    writeFileSync(unfinished, '', { mode: 0o600, flag: 'wx' })
    await db.execute('VACUUM INTO ?', [unfinished])
    const since = now().toISOString()
    // Stored before the rename: a crash between the two leaves a complete copy and a trash that can be purged.
    await kv.set(TRASH_STARTED_KEY, since)
    renameSync(unfinished, backupPath)
    return since
  } catch (error) {
    console.error('[orvanel] 휴지통 시작 전 백업을 만들지 못했습니다:', error)
    return null
  }
}
