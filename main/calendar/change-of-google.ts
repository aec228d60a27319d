import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Queryable } from '#main/database/queryable.ts'
import type { KeyValueStore } from './google/types.ts'

const KV_GOOGLE = 'calendarGoogle'

/**
 * Grants, addresses and event ids of the stand-in mean nothing to the real Google, and the other way round.
 * After a change the profile is disconnected and all its events are marked to be written. Existing ones are
 * found, not written twice.
 */
export async function followChangeOfGoogle(
  google: 'stand-in' | 'real',
  { db, kv, directory }: { db: Queryable; kv: KeyValueStore; directory: string },
): Promise<void> {
  const before = await kv.get(KV_GOOGLE)
  if (before === google) return
  if (before === null) return kv.set(KV_GOOGLE, google)

  for (const file of readdirSync(directory)) {
    if (/^google-.+\.bin$/.test(file)) rmSync(join(directory, file))
  }
  await db.transaction(async () => {
    await db.execute("DELETE FROM kv WHERE key LIKE 'google.%'")
    await db.execute(
      "UPDATE calendar_sync SET calendar_event_id = NULL, status = iif(delete_owed, status, 'pending')",
    )
    await db.execute(
      'UPDATE items SET calendar_event_id = NULL, calendar_dirty = 1 WHERE calendar_event_id IS NOT NULL',
    )
    await db.execute(
      `UPDATE task_timeboxes SET calendar_event_id = NULL, calendar_signature = NULL, calendar_touched = 1
        WHERE calendar_event_id IS NOT NULL`,
    )
    await kv.set(KV_GOOGLE, google)
  })
}
