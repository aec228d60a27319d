import { errorMessage } from '#shared/error-message.ts'
import { SerialQueue } from '#shared/serial-queue.ts'

interface Consent {
  abort: AbortController
  opened: PromiseWithResolvers<string>
  ended: Promise<void>
  /** The `state` in its address, once that is known. */
  state?: string | null
}

/**
 * One account's running consent. The server uses the app's own flow, which listens for Google's redirect on a
 * port of this process; the consent page's address is sent to the device instead of being opened here.
 */
export class Consents {
  /** The error of the last consent; a new one clears it. */
  lastError: string | undefined
  readonly #queue = new SerialQueue()
  #latest: Consent | undefined

  /** Replaces the function that opens the browser. */
  readonly openUrl = async (address: string) => {
    this.#latest!.state = new URL(address).searchParams.get('state')
    this.#latest!.opened.resolve(address)
  }

  /** Starts a flow, cancels the running one, and answers the new one's address. */
  begin(flow: (signal: AbortSignal) => Promise<unknown>): Promise<string> {
    return this.#queue.run(async () => {
      await this.stop()
      this.lastError = undefined
      const abort = new AbortController()
      const opened = Promise.withResolvers<string>()
      const ended = Promise.resolve(abort.signal)
        .then(flow)
        .then(
          () => {},
          error => {
            opened.reject(error)
            if (!abort.signal.aborted) this.lastError = errorMessage(error)
          },
        )
      this.#latest = { abort, opened, ended }
      return opened.promise
    })
  }

  /**
   * Cancels the latest consent if it has this state, and answers whether it had. The consent may already have
   * been given.
   */
  async cancel(state: unknown): Promise<boolean> {
    if (!state || this.#latest?.state !== state) return false
    await this.stop()
    return true
  }

  async stop() {
    this.#latest?.abort.abort()
    await this.#latest?.ended
  }
}
