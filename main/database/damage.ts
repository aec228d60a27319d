import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { errorMessage } from '#shared/error-message.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Queryable } from './queryable.ts'

/** Why SQLite can't use a file. The database's worker passes on no error codes, only SQLite's fixed messages. */
export function databaseFault(error: unknown): 'damaged' | 'full' | null {
  const message = errorMessage((error instanceof Error && error.cause) || error)
  if (/file is not a database|disk image is malformed|malformed database schema/.test(message))
    return 'damaged'
  return /database or disk is full|ENOSPC/.test(message) ? 'full' : null
}

const suspicion = (file: string) => `${file}.suspect`

/** Marks a file in which a read met damage: the next launch checks all of it before opening it. */
export function suspectDamage(file: string): void {
  try {
    writeFileSync(suspicion(file), '')
  } catch {
    // The next failing read tries again.
  }
}

/** Fails when a suspected file is damaged. Checking a whole file takes too long to do at every launch. */
export async function checkSuspected(file: string, db: Queryable): Promise<void> {
  if (!existsSync(suspicion(file))) return
  const [found] = await db.getAll<{ integrity_check: string }>('PRAGMA integrity_check(1)')
  if (found?.integrity_check !== 'ok') {
    throw new Error(`database disk image is malformed: ${found?.integrity_check}`)
  }
  rmSync(suspicion(file), { force: true })
}

/**
 * Renames a damaged database, so that a new one can be made. It is kept since it may hold changes that were
 * never uploaded.
 */
export function setAside(file: string): void {
  const kept = join(dirname(file), `orvanel.damaged-${new Date().toISOString().replace(/\D/g, '')}.sqlite`)
  const moved: string[] = []
  try {
    // The database is moved last: a log left behind would be applied to the new database.
    for (const part of ['-shm', '-wal', ''].filter(part => existsSync(file + part))) {
      renameSync(file + part, kept + part)
      moved.push(part)
    }
  } catch {
    // Windows can't move a file that another program has open. The newest changes are in the log, so it stays
    // with its database.
    for (const part of moved) renameSync(kept + part, file + part)
    throw refusal('theDataFileIsInUse')
  }
  rmSync(suspicion(file), { force: true })
}
