import type { Queryable } from '#main/database/queryable.ts'
import type { KeyValueStore } from './google/types.ts'

const KV_GOOGLE = 'calendarGoogle'

/**
 * The account and calendars of the stand-in mean nothing to the real Google, and the other way round. After a change,
 * the profile therefore forgets them, or it could never connect to another account.
 */
export async function followChangeOfGoogle(
  google: 'stand-in' | 'real',
  { db, kv }: { db: Queryable; kv: KeyValueStore },
): Promise<void> {
  const before = await kv.get(KV_GOOGLE)
  if (before === google) return
  if (before !== null) await db.execute("DELETE FROM kv WHERE key LIKE 'google.%'")
  await kv.set(KV_GOOGLE, google)
}
