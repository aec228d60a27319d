import type { Departure } from '#main/ipc/departure.ts'
import type { ProfileGate } from '#main/ipc/profile-gate.ts'
import type { Services } from '#main/profile/services.ts'
import { logFailure } from '#shared/log.ts'
import type { AccountStatus } from '#shared/records/account.ts'

export interface AccountNewsDeps {
  services: Pick<Services, 'activity' | 'deviceSync' | 'images'> | null
  gate: ProfileGate
  departure: Departure
  checkClosed(): Promise<void>
  /** Sends the account's status to every window. */
  announce(): void
  showRestartRequired(): void
}

/** Applies each change of the account's status to the open profile and its windows. */
export function accountNews(deps: AccountNewsDeps): (status: AccountStatus) => void {
  const { services, gate, departure, checkClosed, announce, showRestartRequired } = deps
  return status => {
    const { phase, state } = status
    if (phase !== 'idle' || isClosed(status)) services?.activity.interrupt()
    services?.deviceSync.apply(status)
    if (phase === 'idle' && state === 'signed-in')
      queueMicrotask(() => checkClosed().catch(logFailure('checking the account')))
    if (departure.holdsBack(status)) return
    if (phase === 'idle') gate.resume()
    if (phase === 'restarting') {
      services?.images.stop()
      gate.commitRestart()
      showRestartRequired()
    }
    announce()
  }
}

/** The account is deleted, or being deleted. */
export const isClosed = ({ state }: Pick<AccountStatus, 'state'>): boolean =>
  state === 'deleted' || state === 'deleting'
