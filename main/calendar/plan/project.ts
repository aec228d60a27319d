import type { ProjectionClient } from './plan-client.ts'
import type { ProjectionSpec } from './projection-spec.ts'

/**
 * Creates or updates the event of one task or timebox according to its spec, or deletes it for null, and answers its
 * id. An event is created only after a search by `key`, which finds one whose id was never stored.
 *
 * `forget` deletes the stored id when its event no longer exists. Otherwise, if the answer for a new event was lost,
 * a later deletion would use the old id and leave the new event.
 */
export async function project(
  client: ProjectionClient,
  key: string,
  spec: ProjectionSpec | null,
  storedId: string | null,
  forget: () => Promise<void>,
): Promise<string | null> {
  if (!spec) {
    const eventId = storedId ?? (await client.findItemEvent(key))
    if (eventId) await client.deleteItemEvent(eventId)
    return null
  }
  if (storedId) {
    if (await client.updateItemEvent(storedId, spec)) return storedId
    await forget()
  }
  const foundId = await client.findItemEvent(key)
  if (foundId && (await client.updateItemEvent(foundId, spec))) return foundId
  return client.createItemEvent(spec)
}
