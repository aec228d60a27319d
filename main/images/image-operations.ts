import type { AccountManager } from '#main/account/account-manager.ts'
import { requireToken } from '#main/account/require-token.ts'
import { refusal } from '#shared/language/refusal.ts'

export type ImageAccount = Pick<AccountManager, 'status' | 'accessToken' | 'imageRow' | 'downloadImage'>

export interface ImageOperationsDeps {
  account(): ImageAccount | null
  /** The user id of the profile's account; absent outside an account profile. */
  owner: string | undefined
}

/** One cancellable operation. Call a gate after every `await`, so that no answer is used for another account. */
export interface Operation {
  signal: AbortSignal
  /** Throws when the operation was cancelled or the account has changed. */
  gate(): void
  /** The same, and the account must be signed in. */
  online(): ImageAccount
  accessToken(): Promise<string>
  /** The operation's signal with a time-out added. */
  within(ms: number): AbortSignal
}

/** For every request but the upload. */
export const REQUEST_MS = 20_000

/** Checks the account for every operation of the picture store, and knows which ones are running. */
export class ImageOperations {
  readonly #deps: ImageOperationsDeps
  readonly #running = new Map<AbortController, Promise<unknown>>()
  #stopped = false

  constructor(deps: ImageOperationsDeps) {
    this.#deps = deps
  }

  /** Throws unless the profile's own account is open. An expired sign-in passes: the data stays usable. */
  gate(account = this.#deps.account()): ImageAccount {
    const { owner } = this.#deps
    if (!owner) throw refusal('imageLogin')
    if (this.#stopped || !account || account !== this.#deps.account()) throw refusal('theAccountHasChanged')
    const { user, phase, state } = account.status()
    const open = phase === 'idle' && (state === 'signed-in' || state === 'needs-login')
    if (!open || user?.id !== owner) throw refusal('theAccountHasChanged')
    return account
  }

  /** A cancelled operation fails with the cancel's reason, whatever error its interrupted step threw. */
  async run<Result>(work: (operation: Operation) => Promise<Result>): Promise<Result> {
    const cancel = new AbortController()
    const running = work(this.#operation(this.gate(), cancel.signal))
    this.#running.set(cancel, running)
    try {
      return await running
    } catch (error) {
      throw cancel.signal.aborted ? cancel.signal.reason : error
    } finally {
      this.#running.delete(cancel)
    }
  }

  /** Resolves once every running operation has ended. */
  async cancelAll(): Promise<void> {
    for (const cancel of this.#running.keys()) cancel.abort(refusal('imageCanceled'))
    await Promise.allSettled(this.#running.values())
  }

  stop(): void {
    this.#stopped = true
    void this.cancelAll()
  }

  #operation(account: ImageAccount, signal: AbortSignal): Operation {
    const gate = () => {
      signal.throwIfAborted()
      this.gate(account)
    }
    const online = () => {
      gate()
      if (account.status().state !== 'signed-in') throw refusal('signInToOrvanelAgain')
      return account
    }
    const accessToken = async () => {
      try {
        return await requireToken(online(), 'signInToOrvanelAgain')
      } finally {
        online()
      }
    }
    return {
      signal,
      gate,
      online,
      accessToken,
      within: ms => AbortSignal.any([signal, AbortSignal.timeout(ms)]),
    }
  }
}
