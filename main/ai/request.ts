import { textWithin } from '#main/text-within.ts'
import { readAiUsage } from '#shared/ai/usage.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { AiUsage } from '#shared/records/ai.ts'
import { fieldsOf, isRecord, isText, isTextUpTo, parseJson } from '#shared/records/reading.ts'
import { storableText } from '#shared/storable-text.ts'

const TIMEOUT_MS = 20_000
/** The size limit of an answer: a background's data URL and some more. */
const MAX_ANSWER_BYTES = 8 * 1024 * 1024 + 16 * 1024
const NOT_OFFERED = refusalText('aIFeaturesAreNotAvailableYet')
const NOT_CONFIRMED = refusalText('couldNotConfirmTheAIRequest')

export interface AiDeps {
  /** The account manager, which is created after the profile's services. */
  account(): { status(): AccountStatus; accessToken(): Promise<string | null> } | null
  /** The API server. */
  origin: string | undefined
}

/** The server's refusal. After any other error, the request may or may not have arrived. */
export class RequestError extends Error {
  readonly status: number
  /** False for an answer sent by a proxy. */
  readonly isServers: boolean

  constructor(status: number, message: string, isServers = true) {
    super(message)
    this.status = status
    this.isServers = isServers
  }
}

/** Answers that a repetition with the same id would not change. */
const FINAL_STATUSES = [400, 409, 410]
/**
 * Final only for a first attempt. For a repetition, they don't say whether the first attempt was accepted and
 * charged.
 */
const FINAL_AT_FIRST = [402, 403, 429]

/** Whether an error means that a paid request was not accepted, and never will be under its id. */
export const isFinalRefusal = (error: unknown, repeated: boolean): error is RequestError =>
  error instanceof RequestError &&
  error.isServers &&
  (FINAL_STATUSES.includes(error.status) || (!repeated && FINAL_AT_FIRST.includes(error.status)))

/**
 * Sends a request to the API server for the signed-in account: a POST with `body`, else a GET. `beforeSend` is the
 * caller's last chance to refuse. The account can change during any `await`, so it is checked after each.
 */
export async function requestAi(
  deps: AiDeps,
  path: string,
  body?: object,
  beforeSend?: () => Promise<unknown>,
): Promise<unknown> {
  const owner = requireSignedIn(deps)
  const sameAccount = () => signedInUser(deps) === owner
  if (!deps.origin) throw new RequestError(404, NOT_OFFERED)
  const token = await deps.account()?.accessToken()
  if (!sameAccount()) throw refusal('signInToOrvanelAgain')
  // Still signed in, so the token has expired and couldn't be refreshed because the device is offline.
  if (!token) throw refusal('couldNotReachTheAIServer')
  await beforeSend?.()
  if (!sameAccount()) throw refusal('theAccountHasChanged')

  const response = await fetch(deps.origin + path, {
    method: body ? 'POST' : 'GET',
    redirect: 'error',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    // Text that was cut by a limit can contain half a surrogate pair.
    ...(body && { body: JSON.stringify(body, (_, value) => (isText(value) ? storableText(value) : value)) }),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch(unreachable)
  if (!sameAccount()) {
    await response.body?.cancel().catch(() => {})
    throw refusal('theAccountHasChanged')
  }
  if (!response.ok) throw await refusalOf(response)
  const answer = await readAiResponse(response)
  if (!sameAccount()) throw refusal('theAccountHasChanged')
  return answer
}

/** The price of one request of the feature at `path`, and the remaining balance. */
export const requestUsage = async (deps: AiDeps, path: string): Promise<AiUsage> =>
  readAiUsage(await requestAi(deps, `${path}/usage`))

/** The parsed JSON of an answer. Reads no more than `maxBytes`. */
export async function readAiResponse(response: Response, maxBytes = MAX_ANSWER_BYTES): Promise<unknown> {
  if (!response.body) throw refusal('aIAnswerEmpty')
  const text = await textWithin(response, maxBytes).catch(unreachable)
  if (text === null) throw refusal('aIAnswerTooLarge')
  const answer = parseJson(text)
  if (answer === undefined) throw new Error(NOT_CONFIRMED)
  return answer
}

/** The user's id while the account is signed in and not being switched. */
export function signedInUser({ account }: AiDeps): string | undefined {
  const status = account()?.status()
  return status?.state === 'signed-in' && status.phase === 'idle' ? status.user?.id : undefined
}

export function requireSignedIn(deps: AiDeps): string {
  const user = signedInUser(deps)
  if (!user) throw refusal('signInToOrvanelToUseAI')
  return user
}

async function refusalOf(response: Response): Promise<RequestError> {
  const answer = await readAiResponse(response).catch(() => null)
  const { error } = fieldsOf(answer)
  const fallback = response.status === 404 ? NOT_OFFERED : NOT_CONFIRMED
  const message = isTextUpTo(error, 300) && error ? error : fallback
  return new RequestError(response.status, message, isRecord(answer))
}

/** The platform's own message ("fetch failed") doesn't help the user. */
function unreachable(cause: unknown): never {
  throw Object.assign(refusal('couldNotReachTheAIServer'), { cause })
}
