import { fetchOrRefuse } from '#main/fetch-or-refuse.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import { isRecord } from '#shared/records/reading.ts'
import { normalizeAuthOrigin } from './identity.ts'
import { type AccountDeletion, isReceipt } from './record.ts'

/** What the user types to delete the account, in any language. */
export const DELETION_CONFIRMATION = '계정 삭제'

const TIMEOUT_MS = 120_000

/** The server no longer knows a deletion that it once prepared. */
export class ForgottenDeletionError extends Error {
  override readonly name = 'ForgottenDeletionError'

  constructor() {
    super(refusalText('theDeletionConfirmationExpiredOrWasReplacedByAnother'))
  }
}

/** Asks for a deletion; its receipt confirms it later without a session. */
export async function prepareDeletion(apiOrigin: string, accessToken: string): Promise<AccountDeletion> {
  const { status, answer } = await deletionRequest(apiOrigin, 'prepare', `Bearer ${accessToken}`, {
    confirm: DELETION_CONFIRMATION,
  })
  const { receipt } = accepted(status, answer)
  if (!isReceipt(receipt)) throw refusal('couldNotVerifyTheAccountDeletionRequest')
  return { receipt, apiOrigin }
}

export async function confirmDeletion({
  receipt,
  apiOrigin,
}: AccountDeletion): Promise<'deleted' | 'expired'> {
  const { status, answer } = await deletionRequest(apiOrigin, 'commit', `Deletion ${receipt}`, {})
  if (status === 404) throw new ForgottenDeletionError()
  const { state } = accepted(status, answer)
  if (state !== 'deleted' && state !== 'expired') throw refusal('accountDeletionIsNotYetCompleteCheckAgain')
  return state
}

async function deletionRequest(
  apiOrigin: string,
  step: 'prepare' | 'commit',
  authorization: string,
  body: object,
) {
  const address = `${normalizeAuthOrigin(apiOrigin)}/account/deletion/${step}`
  const response = await fetchOrRefuse('couldNotReachOrvanel', address, {
    method: 'POST',
    headers: { authorization, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  // A page sent by a proxy is no answer of the server, whatever its status.
  const answer: unknown = await response.json().catch(() => null)
  if (!isRecord(answer)) throw refusal('couldNotConfirmAccountDeletion')
  return { status: response.status, answer }
}

function accepted(status: number, answer: Record<string, unknown>) {
  if (status >= 200 && status < 300) return answer
  throw typeof answer.error === 'string' ? new Error(answer.error) : refusal('couldNotConfirmAccountDeletion')
}
