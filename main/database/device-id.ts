import { randomUUID } from 'node:crypto'
import type { Queryable } from './queryable.ts'

/** The id of this database's device, made the first time it is asked for. */
export async function ensureDeviceId(db: Queryable): Promise<string> {
  const stored = await db.getOptional<{ value: string }>("SELECT value FROM kv WHERE key = 'deviceId'")
  if (stored) return stored.value
  const id = randomUUID()
  await db.execute("INSERT INTO kv (key, value) VALUES ('deviceId', ?)", [id])
  return id
}
