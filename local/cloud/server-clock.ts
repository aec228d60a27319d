/** The API server's time: the machine's, unless a test has moved it on. */
export class ServerClock {
  #ahead = 0
  readonly #listeners: (() => void)[] = []

  now(): number {
    return Date.now() + this.#ahead
  }

  pass(ms: number) {
    this.#ahead += ms
    for (const listener of this.#listeners) listener()
  }

  /** For work that is due at a time, not when asked for. */
  onPass(listener: () => void) {
    this.#listeners.push(listener)
  }
}
