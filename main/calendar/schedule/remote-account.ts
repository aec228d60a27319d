import { refusal } from '#shared/language/refusal.ts'
import type { ScheduleAccount } from '#shared/records/calendar.ts'
import type { GoogleAccess } from '../google/addresses.ts'
import { type ConsentServer, waitForConsent, withCalendarConsent } from '../server/consent.ts'

export interface AccountServer extends ConsentServer {
  /** Answers the address of the consent page, and the id and version that the account will have in the list. */
  beginAccount(id?: string): Promise<{ url: string; id: string; grantVersion: string }>
  accounts(signal?: AbortSignal): Promise<ScheduleAccount[]>
  status(signal?: AbortSignal): Promise<{ lastError?: string | null }>
}

/**
 * Connects an additional account on the calendar server. Google redirects to the server, so the app polls for
 * the result.
 */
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
    const connected = await waitForConsent(
      signal,
      async () => ({ accounts: await remote.accounts(signal), status: await remote.status(signal) }),
      ({ accounts, status }) => {
        const account = accounts.find(
          ({ id, grantVersion }) => id === begun.id && grantVersion === begun.grantVersion,
        )
        if (account?.connected && account.eventsAccess) return account
        if (status.lastError) throw new Error(status.lastError)
        return undefined
      },
    )
    if (!connected) throw refusal('couldNotFinishConnectingGoogleTryAgain')
    return connected
  })
}
