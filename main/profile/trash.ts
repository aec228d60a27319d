import { basename } from 'node:path'
import type { Clock } from '#main/clock.ts'
import type { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { TRASH_STARTED_KEY, trashBackupPath, trashSince } from '#main/database/trash-start.ts'
import { LateTrash, type TrashStart } from '#main/database/trash-time.ts'

export interface TrashDeps {
  db: Queryable
  kv: SqliteKvRepo
  /** The app's own folder, and the profile's folder in it. */
  root: string
  profileDirectory: string
  clock: Clock
  /** A time that can be trusted for deleting; null while what other devices restored may still be on its way. */
  checkedNow(): Promise<Date | null>
  /** Whatever keeps what the user threw away for a while. */
  keepers: { purgeExpired(start: TrashStart, now: Date): Promise<number> }[]
}

/** Empties the profile's trash of what has lain there long enough, never before a copy of the first state exists. */
export function profileTrash({ db, kv, root, profileDirectory, clock, checkedNow, keepers }: TrashDeps) {
  const backupPath = trashBackupPath(root, basename(profileDirectory))
  const late = new LateTrash(db)
  const since = async () => (await kv.get(TRASH_STARTED_KEY)) ?? clock.now().toISOString()
  return {
    start: async () => late.start(await since()),
    /** Has to run soon after each download that brought something into the trash. */
    noticeLate: async () => late.notice(await since(), clock.now()),
    async purgeExpired(): Promise<number> {
      const now = await checkedNow()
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
 * The device's time, but never later than the account's token lasts, which the server has just accepted: a clock that
 * runs months ahead would otherwise empty the trash of every device.
 */
export function timeWithin(token: string, now: Date): Date {
  const { exp } = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString())
  return new Date(Math.min(now.getTime(), exp * 1000))
}
