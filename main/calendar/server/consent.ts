import { refusal } from '#shared/language/refusal.ts'
import { CONSENT_URL } from '../google/addresses.ts'

export interface ConsentServer {
  /** Drops the pending consent whose address has this `state`. */
  cancelConnect(state: string): Promise<unknown>
}

/** Runs `connect`, which opens a consent address of the server and waits. One that is given up is cancelled there. */
export async function withCalendarConsent<Result>(
  remote: ConsentServer,
  address: string,
  signal: AbortSignal | undefined,
  connect: () => Promise<Result>,
): Promise<Result> {
  const state = consentState(address)
  try {
    signal?.throwIfAborted()
    const result = await connect()
    signal?.throwIfAborted()
    return result
  } catch (error) {
    await remote.cancelConnect(state).catch(() => {
      throw refusal('couldNotConfirmThatTheConnectionWasCancelled')
    })
    signal?.throwIfAborted()
    throw error
  }
}

/** The address is about to be opened in the user's browser, so it has to be Google's. */
function consentState(address: string): string {
  const url = URL.parse(address)
  const isGoogle = url?.origin === new URL(CONSENT_URL).origin && !url.username && !url.password
  const state = isGoogle && url.protocol === 'https:' && url.searchParams.get('state')
  if (!state) throw refusal('couldNotVerifyTheGoogleConnectionAddress')
  return state
}
