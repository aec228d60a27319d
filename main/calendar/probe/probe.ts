import { dateKey } from '#shared/dates/date-key.ts'
import type { ProbeStep } from '../connection.ts'
import type { GoogleAuth } from '../google/auth.ts'
import { EVENTS_SCOPE } from '../google/oauth.ts'
import type { GoogleCalendarClient } from '../ledger/google-calendar-client.ts'
import type { GooglePlanClient } from '../plan/google-plan-client.ts'
import { GoogleScheduleClient, type ScheduleClientDeps } from '../schedule/client.ts'
import { probeEvents } from './events.ts'
import { probeLedger } from './ledger.ts'
import { probeAllDayTask, probeRules, probeTask, probeTimeboxes } from './plan.ts'
import { probeRecurrence } from './recurrence.ts'
import { recorded, stepRunner } from './steps.ts'

export interface ProbeDeps extends ScheduleClientDeps {
  auth: GoogleAuth
  ledger: GoogleCalendarClient
  plan: GooglePlanClient
}

/**
 * The self-test: tries everything that the app relies on in the user's own ledger and plan calendars, and
 * deletes its test events. A failed step ends its group, and the next group still runs.
 */
export async function probeCalendar(deps: ProbeDeps): Promise<ProbeStep[]> {
  const { auth, ledger, plan } = deps
  const steps: ProbeStep[] = []
  const run = stepRunner(steps)
  // Google stores whole seconds only.
  const now = new Date(Math.floor(Date.now() / 1000) * 1000)

  await probeLedger(ledger, now, run).catch(recorded)
  const today = dateKey(new Date())
  await probeRules(plan, today, run).catch(recorded)
  await probeTask(plan, today, run).catch(recorded)
  await probeTimeboxes(plan, now, run).catch(recorded)
  await probeAllDayTask(plan, today, run).catch(recorded)
  await plan
    .ensureCalendar()
    .then(calendarId => probeEvents(new GoogleScheduleClient(deps), calendarId, now, run))
    .catch(recorded)
  if (auth.hasScope(EVENTS_SCOPE))
    await probeRecurrence(deps, await plan.ensureCalendar(), run).catch(recorded)
  return steps
}
