import { errorMessage } from '#shared/error-message.ts'
import { SerialQueue } from '#shared/serial-queue.ts'

interface Consent {
  abort: AbortController
  opened: PromiseWithResolvers<string>
  ended: Promise<void>
  /** From its address, once that is known. */
  state?: string | null
}

/**
 * One account's consent in progress. The server runs the app's own flow, which listens for Google's redirect on a
 * port of this process; only the address isn't opened here, but answered to the device.
 */
export class Consents {
  /** Why the last consent failed; a new one clears it. */
  lastError: string | undefined
  readonly #queue = new SerialQueue()
  #latest: Consent | undefined

  /** What the flows get in place of a browser. */
  readonly openUrl = async (address: string) => {
    this.#latest!.state = new URL(address).searchParams.get('state')
    this.#latest!.opened.resolve(address)
  }

  /** Starts a flow in place of the running one, and answers its address. */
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

  /** Answers whether the state is that of the latest consent, which may have been given already. */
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
