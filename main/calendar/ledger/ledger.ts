import type { CalendarSyncState } from '#shared/records/calendar-sync.ts'

/** Writes finished sessions to the user's ledger calendar. */
export interface CalendarLedger {
  syncOne(sessionId: string): Promise<CalendarSyncState>
  syncAllUnsynced(): Promise<CalendarSyncState[]>
  /** Deletes the events of trashed sessions and rewrites those whose name or log changed. */
  sweepEdits(limit?: number): Promise<number>
  unsyncedCount(): Promise<number>
}

/** Writes dated tasks and timeboxes to the plan calendar. */
export interface TaskProjection {
  sweep(): Promise<ProjectionResult>
  pendingCount(): Promise<number>
}

export interface ProjectionResult {
  projected: number
  withdrawn: number
  failed: number
}

export const NOTHING: Readonly<ProjectionResult> = { projected: 0, withdrawn: 0, failed: 0 }
