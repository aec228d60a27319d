import { join } from 'node:path'
import type { ConnectionSlot } from '../connection-slot.ts'
import { EncryptedTokenStore } from '../google/token-store.ts'
import type { CalendarManager } from '../manager.ts'
import { AccountSchedule } from './account-schedule.ts'
import { type EventLinks, linkTarget } from './link-target.ts'
import { type CalendarAccountsDeps, LocalCalendarAccounts } from './local-accounts.ts'
import { type AccountServer, connectRemoteAccount } from './remote-account.ts'
import {
  forwardedCalls,
  type ScheduleApi,
  type ScheduleCalls,
  type ScheduleRoute,
  type ScheduleServer,
  scheduleApi,
} from './schedule-api.ts'

export interface ScheduleDeps extends Pick<CalendarAccountsDeps, 'kv' | 'transaction' | 'google'> {
  /** The profile's folder, which holds the token files. */
  directory: string
  manager: Pick<CalendarManager, 'account' | 'schedule'>
  slot: ConnectionSlot
  /** Only in a profile with a calendar server. */
  server?: {
    run: ScheduleServer['run']
    remote: ScheduleCalls & AccountServer & Pick<ScheduleApi, 'removeAccount'>
  }
}

/** The schedule of a profile, for the calendar screen. */
export function buildSchedule(deps: ScheduleDeps): ScheduleApi & EventLinks {
  const { slot, server } = deps
  const schedule = scheduleApi(
    deviceRoute(deps),
    server && { run: server.run, api: serverRoute(server, deps) },
  )
  return {
    ...schedule,
    connectAccount: id => slot.run(signal => schedule.connectAccount(id, signal)),
    linkTarget: (event, address) => linkTarget(schedule, event, address),
  }
}

function deviceRoute({ kv, transaction, google, directory, manager }: ScheduleDeps): ScheduleRoute {
  const accounts = new LocalCalendarAccounts({
    kv,
    transaction,
    google,
    tokenStore: id => new EncryptedTokenStore(join(directory, `google-${id}.bin`)),
    primary: verify => manager.account(verify),
  })
  const calendars = new AccountSchedule(id => (id === 'primary' ? manager.schedule() : accounts.client(id)))
  return {
    accounts: () => accounts.accounts(),
    connectAccount: (id, signal) => accounts.connect(id, signal),
    removeAccount: id => accounts.remove(id),
    ...forwardedCalls(call => call(calendars)),
  }
}

function serverRoute(
  { remote }: NonNullable<ScheduleDeps['server']>,
  { google }: ScheduleDeps,
): ScheduleRoute {
  return {
    accounts: () => remote.accounts(),
    connectAccount: (id, signal) => connectRemoteAccount(remote, google.openUrl, id, signal),
    removeAccount: id => remote.removeAccount(id),
    ...forwardedCalls(call => call(remote)),
  }
}
