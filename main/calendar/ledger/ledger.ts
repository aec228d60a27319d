import type { CalendarSyncState } from '#shared/records/calendar-sync.ts'

/** Writes finished sessions into the user's ledger calendar. */
export interface CalendarLedger {
  syncOne(sessionId: string): Promise<CalendarSyncState>
  syncAllUnsynced(): Promise<CalendarSyncState[]>
  /** Takes down the events of binned sessions and rewrites those whose name or log changed. */
  sweepEdits(limit?: number): Promise<number>
  unsyncedCount(): Promise<number>
}

/** Keeps tasks with a date in the plan calendar. */
export interface TaskProjection {
  sweep(): Promise<{ projected: number; withdrawn: number; failed: number }>
  pendingCount(): Promise<number>
}

export interface UnconnectedLedgerDeps {
  sync: {
    get(sessionId: string): Promise<CalendarSyncState | null>
    listUnsynced(): Promise<{ sessionId: string }[]>
  }
}

/** Without a connection finished sessions wait: nothing is written, and the backlog stays what it is. */
export function unconnectedLedger({ sync }: UnconnectedLedgerDeps): CalendarLedger {
  return {
    async syncOne(sessionId) {
      const state = await sync.get(sessionId)
      if (!state) throw new Error('동기화 대상이 아닙니다')
      return state
    },
    syncAllUnsynced: async () => [],
    sweepEdits: async () => 0,
    unsyncedCount: async () => (await sync.listUnsynced()).length,
  }
}

export const unconnectedProjection: TaskProjection = {
  sweep: async () => ({ projected: 0, withdrawn: 0, failed: 0 }),
  pendingCount: async () => 0,
}
