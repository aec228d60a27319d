import { refusal } from '#shared/language/refusal.ts'
import type { ScheduleAccount } from '#shared/records/calendar.ts'
import type { GoogleAccess } from '../google/addresses.ts'
import { type ConsentServer, withCalendarConsent } from '../server/consent.ts'

export interface AccountServer extends ConsentServer {
  /** Answers the consent address, and the id and version under which the account will be listed. */
  beginAccount(id?: string): Promise<{ url: string; id: string; grantVersion: string }>
  accounts(signal?: AbortSignal): Promise<ScheduleAccount[]>
  status(signal?: AbortSignal): Promise<{ lastError?: string | null }>
}

const POLL_MS = 1500
const CONSENT_MS = 180_000

/** Connects an additional account on the calendar server. Google redirects there, so the app polls for the result. */
export async function connectRemoteAccount(
  remote: AccountServer,
  openUrl: GoogleAccess['openUrl'],
  id?: string,
  signal?: AbortSignal,
): Promise<ScheduleAccount> {
  signal?.throwIfAborted()
  const begun = await remote.beginAccount(id)
  return withCalendarConsent(remote, begun.url, signal, async () => {
    await openUrl(begun.url)
    const deadline = Date.now() + CONSENT_MS
    while (Date.now() < deadline) {
      await pause(signal)
      signal?.throwIfAborted()
      const accounts = await remote.accounts(signal)
      const account = accounts.find(
        ({ id, grantVersion }) => id === begun.id && grantVersion === begun.grantVersion,
      )
      if (account?.connected && account.eventsAccess) return account
      const { lastError } = await remote.status(signal)
      if (lastError) throw new Error(lastError)
    }
    throw refusal('couldNotFinishConnectingGoogleTryAgain')
  })
}

/** Ends early when the signal fires. */
function pause(signal?: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    const end = () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', end)
      resolve()
    }
    const timer = setTimeout(end, signal?.aborted ? 0 : POLL_MS)
    signal?.addEventListener('abort', end)
  })
}
