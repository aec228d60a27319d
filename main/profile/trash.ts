import { basename } from 'node:path'
import type { Clock } from '#main/clock.ts'
import type { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { TRASH_STARTED_KEY, trashBackupPath, trashSince } from '#main/database/trash-start.ts'
import { countedFrom, LateTrash, type TrashStart } from '#main/database/trash-time.ts'

export interface TrashDeps {
  db: Queryable
  kv: SqliteKvRepo
  /** The app's data folder, and the profile's folder in it. */
  root: string
  profileDirectory: string
  clock: Clock
  /** The time for deciding what to purge; null while restores from other devices may still have to be downloaded. */
  purgeTime(): Promise<Date | null>
  /** The services with a trash of their own. */
  keepers: { purgeExpired(start: TrashStart, now: Date): Promise<number> }[]
}

/** Purges what has been in the profile's trash long enough, never before a backup of the database exists. */
export function profileTrash({ db, kv, root, profileDirectory, clock, purgeTime, keepers }: TrashDeps) {
  const backupPath = trashBackupPath(root, basename(profileDirectory))
  const late = new LateTrash(db)
  const since = async () => (await kv.get(TRASH_STARTED_KEY)) ?? clock.now().toISOString()
  return {
    start: async () => late.start(countedFrom(await since())),
    /** Has to run soon after each download that moved something to the trash. */
    noticeLate: () => late.notice(clock.now()),
    async purgeExpired(): Promise<number> {
      const now = await purgeTime()
      if (!now || !(await trashSince({ kv, db, backupPath, now: () => clock.now() }))) return 0
      await this.noticeLate()
      const start = await this.start()
      let purged = 0
      for (const keeper of keepers) purged += await keeper.purgeExpired(start, now)
      return purged
    },
  }
}

/**
 * The device's time, but never later than the expiry of the account's token, which the server has just
 * accepted: a clock months ahead would otherwise purge the trash of every device.
 */
export function timeWithin(token: string, now: Date): Date {
  const { exp } = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString())
  return new Date(Math.min(now.getTime(), exp * 1000))
}
