import { app as electronApp, shell } from 'electron'
import type { AccountManager } from '#main/account/account-manager.ts'
import type { AuthConfig } from '#main/account/configuration.ts'
import type { ProfilePaths } from '#main/account/profile-paths.ts'
import { systemClock as clock } from '#main/clock.ts'
import type { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type { SqliteSyncRepo } from '#main/sessions/calendar-sync-repository.ts'
import type { SqliteSessionRepo } from '#main/sessions/session-repository.ts'
import type { SqliteWorkspaceRepo } from '#main/vesks/workspace-repository.ts'
import { logFailure } from '#shared/log.ts'
import { followChangeOfGoogle } from './change-of-google.ts'
import type { CalendarConnection } from './connection.ts'
import { ConnectionSlot } from './connection-slot.ts'
import { reachGoogle, standInOrigin } from './google/addresses.ts'
import { googleClient } from './google/oauth.ts'
import { RequestBudget } from './google/request-budget.ts'
import { EncryptedTokenStore } from './google/token-store.ts'
import { SwitchableCalendarClient } from './ledger/calendar-client.ts'
import { type CalendarLedger, NOTHING, type TaskProjection } from './ledger/ledger.ts'
import { SyncService } from './ledger/sync-service.ts'
import type { Turn } from './ledger/turn.ts'
import { CalendarManager } from './manager.ts'
import { SwitchablePlanClient } from './plan/plan-client.ts'
import { PlanService } from './plan/plan-service.ts'
import { ProjectionRepo } from './plan/projection-repository.ts'
import { ProjectionService } from './plan/projection-service.ts'
import { buildSchedule } from './schedule/build.ts'
import { buildCalendarServer } from './server/build.ts'
import { routedLedger, routedProjection, routedRules } from './server/routed.ts'

export interface CalendarDeps {
  paths: ProfilePaths
  db: Queryable
  kv: SqliteKvRepo
  workspaces: SqliteWorkspaceRepo
  sessions: SqliteSessionRepo
  sync: SqliteSyncRepo
  config: AuthConfig | null
  /** A function, since the account manager is created after the profile. */
  account(): AccountManager | null
  /** Waits for other devices' changes. Without them, a task would be written as it was before. */
  catchUp(): Promise<void>
}

/** The services of one profile that read and write Google Calendar. */
export async function buildCalendar(deps: CalendarDeps) {
  const { paths, db, kv } = deps
  const transaction: typeof db.transaction = work => db.transaction(work)
  const standIn = standInOrigin(!electronApp.isPackaged)
  const budget = new RequestBudget()
  const reached = reachGoogle({ standIn, openUrl: address => shell.openExternal(address) })
  const google = { ...reached, fetch: budget.counted(reached.fetch) }
  if (googleClient()) await followChangeOfGoogle(standIn ? 'stand-in' : 'real', { db, kv })
  const slot = new ConnectionSlot()

  const ledgerClient = new SwitchableCalendarClient()
  const planClient = new SwitchablePlanClient()
  const manager = new CalendarManager({
    client: googleClient,
    google,
    store: new EncryptedTokenStore(paths.calendarToken),
    kv,
    ledger: ledgerClient,
    plan: planClient,
    onConnected: catchUp,
  })
  manager.init()

  /** Writes events that the calendar lacks, in the background. */
  function catchUp() {
    const state = deps.account()?.status().state
    if (state === 'deleted' || state === 'deleting') return
    sync.syncAllUnsynced().catch(logFailure('ledger sweep'))
    projection.sweep().catch(logFailure('projection sweep'))
  }

  const turn: Turn = async work => {
    await budget.room()
    return server ? server.route.turn(work) : work()
  }

  const localLedger = new SyncService({
    sessions: deps.sessions,
    sync: deps.sync,
    client: ledgerClient,
    clock,
    transaction,
    turn,
  })
  const projector = new ProjectionService({
    projections: new ProjectionRepo(db),
    client: planClient,
    transaction,
    turn,
  })

  const server = await buildCalendarServer({ ...deps, legacy: manager, openUrl: google.openUrl })
  const sync: CalendarLedger = server
    ? routedLedger(localLedger, {
        route: server.route,
        rows: deps.sync,
        serverPending: () => server.manager.pendingCount(),
      })
    : localLedger
  const routed = server ? routedProjection(projector, server.route) : projector
  const projection: TaskProjection = {
    // A sweep follows every edit, even of a note. Without this check, each would ask the server, or read
    // every dated task of a user who never connects.
    async sweep() {
      const isIdle = manager.status().state !== 'connected' || (await projector.pendingCount()) === 0
      if (isIdle) return NOTHING
      await deps.catchUp()
      return routed.sweep()
    },
    pendingCount: () => routed.pendingCount(),
  }
  const rules = server ? routedRules(planClient, server.remote, server.route) : planClient
  const plans = new PlanService({ workspaces: deps.workspaces, client: rules, kv, clock })
  const connection = server?.manager ?? manager
  const calendar: CalendarConnection = {
    status: async () => connection.status(),
    connect: () =>
      slot.run(async signal => {
        if (!server) return manager.connect(false, signal)
        try {
          return await server.manager.connect(signal)
        } catch (error) {
          // The device may have been connected meanwhile, and its sweeps have waited for the move.
          catchUp()
          throw error
        }
      }),
    connectEvents: () => slot.run(signal => connection.connectEvents(signal)),
    cancelConnect: () => slot.cancel(),
    probe: () => connection.probe(),
    dedupe: () => connection.dedupe(),
  }
  const schedule = buildSchedule({
    kv,
    transaction,
    google,
    directory: paths.directory,
    manager,
    slot,
    ...(server && {
      server: { remote: server.remote, run: (local, remote) => server.route.run(local, remote) },
    }),
  })
  return { sync, projection, plans, calendar, schedule }
}
