/** What this device owes the calendar for one finished session. Device-only. */
export interface CalendarSyncState {
  sessionId: string
  /** `synced` with `deleteOwed`: nothing waits to be written, but the event must still be taken down. */
  status: 'pending' | 'synced' | 'failed'
  calendarEventId: string | null
  attempts: number
  lastError: string | null
  lastAttemptAt: string | null
  syncedAt: string | null
  /** The session's name or log changed after its event was written. */
  titleDirty: boolean
  logDirty: boolean
  deleteOwed: boolean
}
