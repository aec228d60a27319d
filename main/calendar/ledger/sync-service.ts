import type { Clock } from '#main/clock.ts'
import type { SqliteSyncRepo } from '#main/sessions/calendar-sync-repository.ts'
import { errorMessage } from '#shared/error-message.ts'
import { refusalText } from '#shared/language/refusal.ts'
import type { CalendarSyncState } from '#shared/records/calendar-sync.ts'
import type { Session } from '#shared/records/session.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import { type CalendarClient, toEventInput } from './calendar-client.ts'
import type { CalendarLedger } from './ledger.ts'
import { endsSweep, runAtOnce, SweepOver, type Turn } from './turn.ts'

/** A rename can mark hundreds of events: they are updated over several sweeps instead of all at once. */
export const EDITS_PER_SWEEP = 25

export interface SyncServiceDeps {
  sessions: { get(id: string): Promise<Session | null> }
  sync: SqliteSyncRepo
  client: CalendarClient
  clock: Clock
  transaction<Result>(work: () => Promise<Result>): Promise<Result>
  turn?: Turn
}

/**
 * Keeps one ledger event for each session completed on this device. All its work runs on one queue, so that a
 * search for an event never races its creation. No transaction spans a request: after each one, row and session
 * are read again, because the user may have edited, trashed or restored the session meanwhile.
 */
export class SyncService implements CalendarLedger {
  private readonly deps: SyncServiceDeps
  private readonly queue = new SerialQueue()

  constructor(deps: SyncServiceDeps) {
    this.deps = deps
  }

  /** Tries once to write the session's event. A failure of Google is stored in the row, not thrown. */
  async syncOne(sessionId: string): Promise<CalendarSyncState> {
    return (await this.takeTurn(sessionId)).row
  }

  /** Stops when Google can't be reached: each of thousands of rows would fail in the same way. */
  async syncAllUnsynced(): Promise<CalendarSyncState[]> {
    const rows = await this.deps.sync.listUnsynced()
    const states: CalendarSyncState[] = []
    for (const [at, { sessionId }] of rows.entries()) {
      try {
        const { row, error } = await this.takeTurn(sessionId)
        states.push(row)
        if (error && !(error instanceof NothingToSync) && endsSweep(error))
          return [...states, ...rows.slice(at + 1)]
      } catch (error) {
        if (error instanceof SweepOver) return [...states, ...rows.slice(at)]
        if (!(error instanceof NothingToSync)) throw error
      }
    }
    return states
  }

  /** Answers how many events it changed or looked for. The next sweep does the rest. */
  sweepEdits(limit = EDITS_PER_SWEEP): Promise<number> {
    const { sync, turn = runAtOnce } = this.deps
    return this.queue.run(async () => {
      let spent = 0
      // Reads all rows, not only as many as may be changed: Google may refuse the first ones every time.
      const owed = [
        ...(await sync.listDeleteOwed()).map(row => () => this.takeDown(row)),
        ...(await sync.listTextDirty()).map(row => () => this.rewrite(row)),
        // Last, since emptying the trash may add hundreds.
        ...(await sync.listStray()).map(event => () => this.takeDownStray(event)),
      ]
      for (const work of owed) {
        if (spent >= limit) break
        try {
          spent += await turn(work)
        } catch (error) {
          if (error instanceof SweepOver || endsSweep(error)) break
        }
      }
      return spent
    })
  }

  unsyncedCount(): Promise<number> {
    return this.deps.sync.countUnsynced()
  }

  private takeTurn(sessionId: string) {
    const { turn = runAtOnce } = this.deps
    return this.queue.run(() => turn(() => this.attempt(sessionId)))
  }

  private async attempt(sessionId: string): Promise<{ row: CalendarSyncState; error?: unknown }> {
    const { client, clock, transaction } = this.deps
    const at = clock.now().toISOString()
    const { row: before } = await transaction(() => this.read(sessionId))
    if (before.status === 'synced') return { row: before }
    try {
      const calendarId = await client.ensureCalendar()
      const { row, session } = await this.admit(sessionId, at)
      if (row.status === 'synced') return { row }
      const event = await this.writeEvent(calendarId, row, session)
      const written = { ...row, calendarEventId: event.id, syncedAt: at }
      return { row: await this.recordSuccess(written, session, event.found) }
    } catch (error) {
      return { row: await this.recordFailure(before, errorMessage(error)), error }
    }
  }

  private async read(sessionId: string): Promise<{ row: CalendarSyncState; session: Session }> {
    const row = await this.deps.sync.get(sessionId)
    const session = await this.deps.sessions.get(sessionId)
    if (!row || !session) throw new NothingToSync(refusalText('nothingToSync'))
    if (session.status !== 'completed') throw new NothingToSync(refusalText('onlyCompletedSessionsSync'))
    return { row, session }
  }

  /** Counts the attempt before any event is written, so that trashing the session then looks for an event. */
  private admit(sessionId: string, at: string) {
    return this.deps.transaction(async () => {
      const { row, session } = await this.read(sessionId)
      if (row.status === 'synced') return { row, session }
      return { row: await this.store({ ...row, attempts: row.attempts + 1, lastAttemptAt: at }), session }
    })
  }

  /** `found`: an earlier attempt created the event without storing its id, so its text may be outdated. */
  private async writeEvent(calendarId: string, row: CalendarSyncState, session: Session) {
    const { client } = this.deps
    const input = toEventInput(session)
    const storedId = row.calendarEventId
    if (storedId) {
      const text = { summary: input.title, description: input.description }
      if (await client.updateEventText(calendarId, storedId, text)) return { id: storedId, found: false }
      await this.forgetEvent(session.id, storedId)
    }
    const foundId = await client.findEventBySessionId(calendarId, session.id)
    if (foundId) return { id: foundId, found: true }
    return { id: await client.createEvent(calendarId, input), found: false }
  }

  private forgetEvent(sessionId: string, eventId: string): Promise<void> {
    return this.deps.transaction(async () => {
      const row = await this.deps.sync.get(sessionId)
      if (row?.calendarEventId === eventId) await this.store({ ...row, calendarEventId: null })
    })
  }

  private recordSuccess(row: CalendarSyncState, written: Session, found: boolean) {
    return this.deps.transaction(async (): Promise<CalendarSyncState> => {
      const synced = { ...row, ...CLEAN, status: 'synced', lastError: null } as const
      const session = await this.deps.sessions.get(row.sessionId)
      if (!session) return synced
      if (session.status !== 'completed') return this.store({ ...synced, deleteOwed: true })
      return this.store({
        ...synced,
        titleDirty: found || session.workspaceName !== written.workspaceName,
        logDirty: found || session.log !== written.log,
      })
    })
  }

  private recordFailure(before: CalendarSyncState, lastError: string) {
    return this.deps.transaction(async (): Promise<CalendarSyncState> => {
      const row = await this.deps.sync.get(before.sessionId)
      if (!row) return { ...before, status: 'failed', lastError }
      return this.store({ ...row, status: row.deleteOwed ? 'synced' : 'failed', lastError })
    })
  }

  /** Counts even if there is no event any more, since that takes a request as well. */
  private async takeDownStray(event: LedgerEvent): Promise<number> {
    const { sessions, sync } = this.deps
    // The session may have been restored meanwhile.
    const session = await sessions.get(event.sessionId)
    const isRestored = session?.status === 'completed'
    if (!isRestored) await this.deleteEvent(event)
    await sync.dropStray(event.sessionId)
    return isRestored ? 0 : 1
  }

  /** Answers the event's id, or null when there was none. */
  private async deleteEvent({ sessionId, calendarEventId }: LedgerEvent): Promise<string | null> {
    const { client } = this.deps
    const calendarId = await client.ensureCalendar()
    const eventId = calendarEventId ?? (await client.findEventBySessionId(calendarId, sessionId))
    if (eventId) await client.deleteEvent(calendarId, eventId)
    return eventId
  }

  private async takeDown(row: CalendarSyncState): Promise<number> {
    const { sessions, sync, transaction } = this.deps
    const { sessionId } = row
    const eventId = await this.deleteEvent(row)
    await transaction(async () => {
      const session = await sessions.get(sessionId)
      if (!session) return
      if (session.status !== 'completed') return sync.delete(sessionId)
      // Restored meanwhile: it needs a new event.
      if (eventId || (await sync.get(sessionId))?.deleteOwed) await this.store({ sessionId, ...PENDING })
    })
    return eventId ? 1 : 0
  }

  /** An event that the user deleted in Google stays deleted. */
  private async rewrite(sent: CalendarSyncState): Promise<number> {
    const { client, sessions, sync, transaction } = this.deps
    const { sessionId, calendarEventId: eventId } = sent
    const written = await sessions.get(sessionId)
    if (!written) return 0
    const existed =
      eventId !== null &&
      (await client.updateEventText(await client.ensureCalendar(), eventId, {
        ...(sent.titleDirty && { summary: written.workspaceName }),
        ...(sent.logDirty && { description: written.log ?? '' }),
      }))

    await transaction(async () => {
      const session = await sessions.get(sessionId)
      const row = await sync.get(sessionId)
      if (!row || !session) return
      const stillDirty = (flag: 'titleDirty' | 'logDirty', changed: boolean) =>
        row.calendarEventId !== null && (sent[flag] ? existed && changed : row[flag])
      await this.store({
        ...row,
        titleDirty: stillDirty('titleDirty', session.workspaceName !== written.workspaceName),
        logDirty: stillDirty('logDirty', session.log !== written.log),
      })
    })
    return eventId ? 1 : 0
  }

  private async store(row: CalendarSyncState): Promise<CalendarSyncState> {
    await this.deps.sync.upsert(row)
    return row
  }
}

/** The session has no ledger row, or is in the trash. */
class NothingToSync extends Error {}

type LedgerEvent = Pick<CalendarSyncState, 'sessionId' | 'calendarEventId'>

const CLEAN = { titleDirty: false, logDirty: false, deleteOwed: false }

const PENDING = {
  ...CLEAN,
  status: 'pending',
  calendarEventId: null,
  attempts: 0,
  lastError: null,
  lastAttemptAt: null,
  syncedAt: null,
} as const
