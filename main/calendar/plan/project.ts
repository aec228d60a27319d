import type { ProjectionClient } from './plan-client.ts'
import type { ProjectionSpec } from './projection-spec.ts'

/**
 * Brings the event of one task or timebox in line with its spec, or withdraws it for null, and answers its id.
 * An event is created only after a search by `key`, which finds one whose id was never stored.
 *
 * `forget` drops the stored id when its event turns out to be gone. Otherwise a replacement whose answer was
 * lost would outlive a withdrawal, which deletes by the stored id.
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
