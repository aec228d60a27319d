import { refusal } from '#shared/language/refusal.ts'
import type { CalendarSyncState } from '#shared/records/calendar-sync.ts'
import type { Session, SessionStatus } from '#shared/records/session.ts'
import type { SqliteSessionRepo } from './session-repository.ts'

/** A finished session of any device. */
export async function mustGetRecord(
  sessions: SqliteSessionRepo,
  id: string,
  status: Exclude<SessionStatus, 'active'>,
): Promise<Session> {
  const session = await mustGet(sessions, id)
  if (session.status === status) return session
  throw refusal(status === 'completed' ? 'sessionNotCompleted' : 'sessionNotInTrash')
}

export async function mustGet(sessions: SqliteSessionRepo, id: string): Promise<Session> {
  if (typeof id !== 'string') throw refusal('checkTheSession')
  const session = await sessions.salvage(id)
  if (!session) throw refusal('sessionMissing')
  return session
}

/** The ledger row of a session whose event has to be written, or written again. */
export const owedEvent = (sessionId: string, before?: CalendarSyncState | null): CalendarSyncState => ({
  sessionId,
  status: 'pending',
  calendarEventId: before?.calendarEventId ?? null,
  attempts: before?.attempts ?? 0,
  lastError: null,
  lastAttemptAt: before?.lastAttemptAt ?? null,
  syncedAt: null,
  titleDirty: false,
  logDirty: false,
  deleteOwed: false,
})
