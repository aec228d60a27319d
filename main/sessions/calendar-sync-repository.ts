import type { Queryable } from '#main/database/queryable.ts'
import { unfilled } from '#main/unfilled.ts'
import type { CalendarSyncState } from '#shared/records/calendar-sync.ts'

type Flags = 'titleDirty' | 'logDirty' | 'deleteOwed'

/** This device's ledger of the calendar events that finished sessions owe or have. */
export class SqliteSyncRepo {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  async get(sessionId: string): Promise<CalendarSyncState | null> {
    return unfilled(this.db, sessionId)
  }

  async upsert(
    state: Omit<CalendarSyncState, Flags> & Partial<Pick<CalendarSyncState, Flags>>,
  ): Promise<void> {
    return unfilled(state)
  }

  async delete(sessionId: string): Promise<void> {
    return unfilled(sessionId)
  }

  async listUnsynced(): Promise<CalendarSyncState[]> {
    return unfilled()
  }

  async listTitleDirty(limit: number): Promise<CalendarSyncState[]> {
    return unfilled(limit)
  }

  /** Rows whose event's title or description is behind. */
  async listTextDirty(limit: number): Promise<CalendarSyncState[]> {
    return unfilled(limit)
  }

  async listDeleteOwed(limit: number): Promise<CalendarSyncState[]> {
    return unfilled(limit)
  }

  async markTitleDirty(sessionId: string): Promise<void> {
    return unfilled(sessionId)
  }
}
