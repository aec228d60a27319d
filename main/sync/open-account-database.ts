import type { PowerSyncDatabase } from '@powersync/node'
import { checkSuspected, suspectDamage } from '#main/database/damage.ts'
import { ensureDeferredForeignKeys } from '#main/database/deferred-keys.ts'
import { migrate } from '#main/database/migrate.ts'
import { PowerSyncQueryable } from '#main/database/power-sync-queryable.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { schemaSql } from '#main/database/schema.ts'
import { openSyncDatabase, type SyncDatabaseOptions } from './open-sync-database.ts'
import { TransactionNumbers } from './transaction-numbers.ts'
import { installTriggers } from './triggers.ts'

/** Opens an account's database, updates its schema and prepares it for syncing. Its folder must exist. */
export async function openAccountDatabase(
  options: SyncDatabaseOptions,
): Promise<{ db: Queryable; sync: PowerSyncDatabase; numbers: TransactionNumbers }> {
  const { file } = options
  const damaged = () => suspectDamage(file)
  const sync = await openSyncDatabase(options, damaged)
  const db = new PowerSyncQueryable(sync, damaged)
  const numbers = new TransactionNumbers(db, file)
  try {
    await checkSuspected(file, db)
    await numbers.skipUsed()
    await db.executeScript(schemaSql)
    await migrate(db)
    await ensureDeferredForeignKeys(db)
    // In one transaction: some ninety statements would otherwise each wait for a write to disk.
    await db.transaction(() => installTriggers(db))
    return { db, sync, numbers }
  } catch (error) {
    // Open connections would keep the process alive and the file in use.
    await db.close().catch(() => {})
    throw error
  }
}
