/** What this device still has to write to the calendar for one finished session. Device-only. */
export interface CalendarSyncState {
  sessionId: string
  /** `synced` with `deleteOwed`: nothing is left to write, but the event must still be deleted. */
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
