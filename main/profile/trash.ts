import { basename } from 'node:path'
import { systemClock } from '#main/clock.ts'
import type { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { TRASH_STARTED_KEY, trashBackupPath, trashSince } from '#main/database/trash-start.ts'

export interface TrashDeps {
  db: Queryable
  kv: SqliteKvRepo
  /** The app's own folder, and the profile's folder in it. */
  root: string
  profileDirectory: string
  /** Whatever keeps what the user threw away for a while. */
  keepers: { purgeExpired(since: string): Promise<number> }[]
}

/** Empties the profile's trash of what has lain there long enough, never before a copy of the first state exists. */
export function profileTrash({ db, kv, root, profileDirectory, keepers }: TrashDeps) {
  const backupPath = trashBackupPath(root, basename(profileDirectory))
  return {
    since: () => kv.get(TRASH_STARTED_KEY),
    async purgeExpired(): Promise<number> {
      const since = await trashSince({ kv, db, backupPath, now: () => systemClock.now() })
      if (since === null) return 0
      let purged = 0
      for (const keeper of keepers) purged += await keeper.purgeExpired(since)
      return purged
    },
  }
}
