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

/** Where the copy of a profile goes, which is named after its folder. */
export const trashBackupPath = (userData: string, profile: string): string =>
  join(userData, 'backups', `trash-start-${profile}.sqlite`)

/** Where the backup is written before it takes its name. */
export const unfinishedBackup = (backupPath: string): string => `${backupPath}.tmp`

/**
 * The instant from which the trash counts: the first call copies the whole database first, since purging it
 * is the only thing that ever deletes for good. Null, and nothing may be purged, when there is no copy.
 */
export async function trashSince({ kv, db, backupPath, now }: TrashStartDeps): Promise<string | null> {
  const stored = await kv.get(TRASH_STARTED_KEY)
  if (stored) return stored
  const unfinished = unfinishedBackup(backupPath)
  try {
    mkdirSync(dirname(backupPath), { recursive: true, mode: 0o700 })
    if (statSync(backupPath, { throwIfNoEntry: false })?.size) throw new Error(`${backupPath} already exists`)
    // SQLite writes into an empty file that is there, which keeps the copy from ever being readable by others.
    rmSync(unfinished, { force: true })
    writeFileSync(unfinished, '', { mode: 0o600, flag: 'wx' })
    await db.execute('VACUUM INTO ?', [unfinished])
    const since = now().toISOString()
    // Stored before the rename: a crash between the two leaves a whole copy and a trash that can be purged.
    await kv.set(TRASH_STARTED_KEY, since)
    renameSync(unfinished, backupPath)
    return since
  } catch (error) {
    console.error('[orvanel] 휴지통 시작 전 백업을 만들지 못했습니다:', error)
    return null
  }
}
