// The calendar services of a profile with a calendar server: each call goes to the device or to the server.
import type { SqliteSyncRepo } from '#main/sessions/calendar-sync-repository.ts'
import { refusal } from '#shared/language/refusal.ts'
import { type CalendarLedger, NOTHING, type TaskProjection } from '../ledger/ledger.ts'
import type { PlanRuleClient } from '../plan/plan-client.ts'
import type { CalendarRoute } from './route.ts'

export interface LedgerRouteDeps {
  route: CalendarRoute
  rows: Pick<SqliteSyncRepo, 'get' | 'dropDeleteOwed' | 'countUnsynced'>
  serverPending(): Promise<number>
}

/** The server writes the events of uploaded sessions itself, so after the move the device has nothing to do. */
export function routedLedger(
  local: CalendarLedger,
  { route, rows, serverPending }: LedgerRouteDeps,
): CalendarLedger {
  async function storedRow(sessionId: string) {
    const row = await rows.get(sessionId)
    if (!row) throw refusal('nothingToSync')
    return row
  }

  /** The server deletes events now. A deletion that stayed marked here would keep its session in the trash for ever. */
  async function leaveRemovalsToServer() {
    if (await route.remembered()) await rows.dropDeleteOwed()
    return 0
  }

  return {
    syncOne: id =>
      route.runLocal(
        () => local.syncOne(id),
        () => storedRow(id),
      ),
    syncAllUnsynced: async () => {
      // Nothing to write, so there is no need to ask the server.
      if ((await rows.countUnsynced()) === 0) return []
      return route.runLocal(
        () => local.syncAllUnsynced(),
        async () => [],
      )
    },
    sweepEdits: limit => route.runLocal(() => local.sweepEdits(limit), leaveRemovalsToServer),
    unsyncedCount: () => route.run(() => local.unsyncedCount(), serverPending),
  }
}

/** The server's pending count, which the ledger answers, includes dated tasks and timeboxes. */
export const routedProjection = (local: TaskProjection, route: CalendarRoute): TaskProjection => ({
  sweep: () =>
    route.runLocal(
      () => local.sweep(),
      async () => NOTHING,
    ),
  pendingCount: () =>
    route.run(
      () => local.pendingCount(),
      async () => 0,
    ),
})

export function routedRules(
  local: PlanRuleClient,
  remote: PlanRuleClient,
  route: CalendarRoute,
): PlanRuleClient {
  const send = <Result>(call: (client: PlanRuleClient) => Promise<Result>) =>
    route.run(
      () => call(local),
      () => call(remote),
    )
  return {
    listRules: () => send(client => client.listRules()),
    listBlocks: (start, end) => send(client => client.listBlocks(start, end)),
    createRule: spec => send(client => client.createRule(spec)),
    updateRule: (id, spec) => send(client => client.updateRule(id, spec)),
    deleteRule: id => send(client => client.deleteRule(id)),
  }
}
