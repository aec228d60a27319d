import { onTestFinished } from 'vitest'
import { type ConsentChoices, startGoogle } from '#local/google/google.ts'
import { googleFetch } from '#main/calendar/google/addresses.ts'
import type { GoogleToken, TokenStore } from '#main/calendar/google/auth.ts'
import { SwitchableCalendarClient } from '#main/calendar/ledger/calendar-client.ts'
import { SyncService } from '#main/calendar/ledger/sync-service.ts'
import { CalendarManager } from '#main/calendar/manager.ts'
import { SwitchablePlanClient } from '#main/calendar/plan/plan-client.ts'
import { PlanService } from '#main/calendar/plan/plan-service.ts'
import { ProjectionRepo } from '#main/calendar/plan/projection-repository.ts'
import { ProjectionService } from '#main/calendar/plan/projection-service.ts'
import { openTestItems } from '#main/items/testing.ts'

/** One device's calendar services on a real database and the stand-in for Google, which is stopped after the test. */
export async function openTestCalendar({ connected = true } = {}) {
  const google = await startGoogle()
  onTestFinished(() => google.stop())
  const me = google.account()
  const app = await openTestItems()
  const { db, kv, clock } = app
  const transaction = <Result>(work: () => Promise<Result>) => db.transaction(work)
  const store = memoryTokenStore()
  /** The user's choices on the consent page. */
  const browser: { choices: ConsentChoices } = { choices: {} }
  const openUrl = async (address: string) => void (await google.consent(address, browser.choices))

  /** Creates the services as a launch does: only the database and the grant are kept. */
  function launch(fetch = googleFetch(google.origin)) {
    const [ledger, plan] = [new SwitchableCalendarClient(), new SwitchablePlanClient()]
    const manager = new CalendarManager({
      client: () => google.client,
      google: { fetch, openUrl },
      store,
      kv,
      ledger,
      plan,
      onConnected: () => {},
    })
    manager.init()
    return {
      manager,
      sync: new SyncService({
        sessions: app.sessionRepo,
        sync: app.ledger,
        client: ledger,
        clock,
        transaction,
      }),
      projection: new ProjectionService({ projections: new ProjectionRepo(db), client: plan, transaction }),
      plans: new PlanService({
        workspaces: app.workspaceRepo,
        client: plan,
        kv,
        clock: { now: () => new Date() },
      }),
    }
  }

  const services = launch()
  if (connected) await services.manager.connect()
  google.requests.length = 0
  const vesk = (await app.workspaces.create('논문')).id
  const eventsIn = (summary: string) => {
    const calendar = me.calendarNamed(summary)
    return calendar ? me.events(calendar.id) : []
  }
  return {
    ...services,
    google,
    me,
    app,
    vesk,
    store,
    browser,
    launch,
    ledgerId: () => me.calendarNamed('오르바넬')!.id,
    planId: () => me.calendarNamed('오르바넬 계획')!.id,
    ledgerEvents: () => eventsIn('오르바넬'),
    planEvents: () => eventsIn('오르바넬 계획'),
    /** The methods of the requests since the last call. */
    sent: () => google.requests.splice(0).map(({ method }) => method),
    editLog: async (id: string, log: string) =>
      app.sessions.editLog(id, log, (await app.sessionRepo.get(id))?.log ?? ''),
    /** A finished session of 25 minutes, whose event is still to be written. */
    async work(log = '') {
      const { session } = await app.sessions.start(vesk)
      app.pass(25)
      return (await app.sessions.stop(session.id, log)).id
    },
  }
}

export type TestCalendar = Awaited<ReturnType<typeof openTestCalendar>>

export function memoryTokenStore(): TokenStore {
  let stored: GoogleToken | null = null
  return {
    load: () => stored,
    save(token) {
      stored = token
    },
    clear() {
      stored = null
    },
  }
}
