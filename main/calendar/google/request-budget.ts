import { setTimeout as sleep } from 'node:timers/promises'
import type { Fetch } from './addresses.ts'

/** Google allows 600 requests a minute for each user; the rest is left for the user's own actions. */
const PER_MINUTE = 450
const BURST = 60

/** Counts the requests to Google, and delays background work so that they stay within Google's limit. */
export class RequestBudget {
  #spare = BURST
  #countedAt = Date.now()

  /** Requests never wait here: those of the user's own actions count too, and make background work wait longer. */
  readonly counted =
    (fetch: Fetch): Fetch =>
    (address, init) => {
      this.#refill()
      this.#spare--
      return fetch(address, init)
    }

  /** Resolves when the next record of a backlog may send its requests. */
  async room(): Promise<void> {
    for (this.#refill(); this.#spare < 1; this.#refill()) {
      const missing = 1 - this.#spare
      await sleep(Math.ceil((missing * 60_000) / PER_MINUTE), undefined, { ref: false })
    }
  }

  #refill(): void {
    const now = Date.now()
    const elapsed = Math.max(0, now - this.#countedAt)
    this.#spare = Math.min(BURST, this.#spare + (elapsed * PER_MINUTE) / 60_000)
    this.#countedAt = now
  }
}
