import type { VeskCardService } from '#main/board/vesk-card-service.ts'
import type { CalendarLedger } from '#main/calendar/ledger/ledger.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { calls, runs } from '#main/ipc/channel.ts'
import type { PickedResource } from '#main/openers/desktop.ts'
import type { SessionNameService } from '#main/sessions/session-name-service.ts'
import { refusal } from '#shared/language/refusal.ts'
import { logFailure } from '#shared/log.ts'
import type { TableName } from '#shared/records/tables.ts'
import type { ResourceView, WorkspaceView } from '#shared/records/workspace.ts'
import type { GroupService } from './group-service.ts'
import type { WorkspaceService } from './workspace-service.ts'

export interface VeskChannelDeps {
  db: Queryable
  workspaces: WorkspaceService
  groups: GroupService
  veskCards: VeskCardService
  sessionNames: SessionNameService
  sync: CalendarLedger
  pickers: {
    /** Null when the user cancels. */
    app(): Promise<PickedResource | null>
    file(folder: boolean): Promise<PickedResource | null>
  }
  /** Finds out which connected browser is the profile that the resource names, if it names one. */
  identifyProfile(resource: ResourceView): Promise<unknown>
}

export type NewResource = Pick<ResourceView, 'kind' | 'target' | 'label'>

const VESKS: TableName[] = ['workspaces', 'resources', 'items', 'vesk_cards', 'images', 'task_states']
const GROUPS: TableName[] = ['workspace_groups', 'workspaces']

export function veskChannels({
  db,
  workspaces,
  groups,
  veskCards,
  sessionNames,
  sync,
  pickers,
  identifyProfile,
}: VeskChannelDeps) {
  /**
   * Updates the name in session records and then in their calendar events. There can be hundreds, so nobody
   * waits for it.
   */
  async function afterwards(): Promise<void> {
    try {
      await sessionNames.sweep()
    } catch (error) {
      console.error('[orvanel] 세션 이름을 따라가지 못했습니다:', error)
      return
    }
    await sync.sweepEdits()
  }

  const removeResource = (workspaceId: string, resourceId: string): Promise<WorkspaceView> =>
    db.transaction(async () => {
      const { resources } = await workspaces.get(workspaceId)
      if (!resources.some(resource => resource.id === resourceId)) throw refusal('resourceMissing')
      await veskCards.removeFile(workspaceId, resourceId)
      return workspaces.removeResource(workspaceId, resourceId)
    })

  return {
    workspaces: {
      list: calls(workspaces, 'list'),
      create: calls(workspaces, 'create', { changes: VESKS }),
      rename: calls(workspaces, 'rename', { changes: VESKS, afterwards }),
      delete: calls(workspaces, 'delete', { changes: VESKS }),
      addResource: runs(
        (workspaceId: string, { kind, target, label }: NewResource) =>
          workspaces.addResource(workspaceId, kind, target, label),
        { changes: VESKS },
      ),
      removeResource: runs(removeResource, { changes: VESKS, foreground: true }),
      setResourceArgs: runs(
        async (workspaceId: string, resourceId: string, args: string) => {
          const vesk = await workspaces.setResourceArgs(workspaceId, resourceId, args)
          const resource = vesk.resources.find(({ id }) => id === resourceId)
          if (resource) identifyProfile(resource).catch(logFailure('identifying a browser profile'))
          return vesk
        },
        { changes: VESKS },
      ),
      bindResource: calls(workspaces, 'bindResource', { changes: VESKS }),
      setResourceOpenOnStart: calls(workspaces, 'setResourceOpenOnStart', { changes: VESKS }),
      openResource: calls(workspaces, 'openResource'),
      openAll: calls(workspaces, 'openAll'),
      pickApp: runs(() => pickers.app()),
      pickFile: runs(async (folder = false) => {
        if (typeof folder !== 'boolean') throw refusal('fileChoice')
        return pickers.file(folder)
      }),
    },
    groups: {
      list: calls(groups, 'list'),
      create: calls(groups, 'create', { changes: GROUPS }),
      rename: calls(groups, 'rename', { changes: GROUPS, afterwards }),
      assign: calls(groups, 'assign', { changes: GROUPS }),
      delete: calls(groups, 'delete', { changes: GROUPS }),
    },
  }
}
