import type { CalendarLedger } from '#main/calendar/ledger/ledger.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type { TrashStart } from '#main/database/trash-time.ts'
import { calls, runs } from '#main/ipc/channel.ts'
import type { WorkspaceService } from '#main/vesks/workspace-service.ts'
import { sessionAverage } from './session-repository.ts'
import type { SessionService } from './session-service.ts'

export interface SessionChannelDeps {
  db: Queryable
  sessions: SessionService
  workspaces: WorkspaceService
  sync: CalendarLedger
  trash: { start(): Promise<TrashStart> }
  /** Updates the session in the tray and the floating timer. */
  refreshSessionDisplay(): Promise<void>
}

export function sessionChannels(deps: SessionChannelDeps) {
  const { db, sessions, workspaces, sync, trash, refreshSessionDisplay } = deps
  const displayed = { changes: ['sessions'], settled: refreshSessionDisplay } as const
  const sweep = { afterwards: () => sync.sweepEdits() } as const
  return {
    sessions: {
      active: calls(sessions, 'active'),
      elsewhere: calls(sessions, 'elsewhere'),
      get: calls(sessions, 'record'),
      taskWork: calls(sessions, 'taskWork'),
      average: runs(async (workspaceId: string) => {
        await workspaces.get(workspaceId)
        return sessionAverage(db, workspaceId)
      }),
      start: calls(sessions, 'start', displayed),
      startGroup: calls(sessions, 'startGroup', displayed),
      allocate: calls(sessions, 'allocate', displayed),
      recordTask: calls(sessions, 'recordTask', displayed),
      stop: calls(sessions, 'stop', { ...displayed, afterwards: ({ id }) => sync.syncOne(id) }),
      discard: calls(sessions, 'discard', displayed),
      trashed: runs(async () => sessions.trashed(await trash.start())),
      trash: calls(sessions, 'trash', sweep),
      restore: calls(sessions, 'restore', {
        afterwards: async ({ id }) => {
          await sync.syncOne(id)
          await sync.sweepEdits()
        },
      }),
      purge: calls(sessions, 'purge'),
      editLog: calls(sessions, 'editLog', sweep),
    },
  }
}
