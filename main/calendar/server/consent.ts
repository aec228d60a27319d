import { refusal } from '#shared/language/refusal.ts'
import { CONSENT_URL } from '../google/addresses.ts'

const POLL_MS = 1500
const CONSENT_MS = 180_000

export interface ConsentServer {
  /** Cancels the pending consent whose address has this `state`. */
  cancelConnect(state: string): Promise<unknown>
}

/**
 * Runs `connect`, which opens the server's consent page and waits. If it is cancelled, so is the consent on
 * the server.
 */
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

/**
 * Google redirects to the server, so the app polls. Answers the first result of `check`, or nothing after the
 * time-out. A failed request doesn't end the user's sign-in in the browser.
 */
export async function waitForConsent<Answer, Result>(
  signal: AbortSignal | undefined,
  ask: () => Promise<Answer>,
  check: (answer: Answer) => Result | undefined,
): Promise<Result | undefined> {
  for (const deadline = Date.now() + CONSENT_MS; Date.now() < deadline; ) {
    await pause(signal)
    signal?.throwIfAborted()
    const [answer] = await ask().then(
      answer => [answer],
      () => [],
    )
    const result = answer && check(answer)
    if (result !== undefined) return result
  }
  return undefined
}

/** Checks that the address is Google's before it is opened in the user's browser. */
function consentState(address: string): string {
  const url = URL.parse(address)
  const isGoogle = url?.origin === new URL(CONSENT_URL).origin && !url.username && !url.password
  const state = isGoogle && url.protocol === 'https:' && url.searchParams.get('state')
  if (!state) throw refusal('couldNotVerifyTheGoogleConnectionAddress')
  return state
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
