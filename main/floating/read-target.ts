import type { ItemService } from '#main/items/item-service.ts'
import type { SessionService } from '#main/sessions/session-service.ts'
import type { WorkspaceService } from '#main/vesks/workspace-service.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'

export interface TargetServices {
  items: Pick<ItemService, 'get'>
  sessions: Pick<SessionService, 'active'>
  workspaces: Pick<WorkspaceService, 'list'>
}

/**
 * Checks the target that a window names. Refuses a missing one, and removes unknown fields, so that equal
 * targets have equal JSON.
 */
export async function readFloatingTarget(input: unknown, services: TargetServices): Promise<FloatingTarget> {
  const { kind, itemId, sessionId, workspaceId, resourceId } =
    typeof input === 'object' && input !== null ? ({ ...input } as Record<string, unknown>) : {}
  if (kind === 'item' && isId(itemId) && (await services.items.get(itemId))) return { kind, itemId }
  if (kind === 'timer' && isId(sessionId) && (await services.sessions.active())?.id === sessionId) {
    return { kind, sessionId }
  }
  if (kind === 'image' && isId(workspaceId) && isId(resourceId)) {
    const vesk = (await services.workspaces.list()).find(({ id }) => id === workspaceId)
    const resource = vesk?.resources.find(({ id }) => id === resourceId)
    const isPicture = /\.(png|jpe?g|webp|gif)$/i.test(resource?.localTarget ?? resource?.target ?? '')
    if (resource?.kind === 'file' && isPicture) return { kind, workspaceId, resourceId }
  }
  throw refusal('floatingTarget')
}

const isId = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= 128
