/** The API server's time: the machine's, plus what a test has added. */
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

  /** For work that is due at a certain time, not on a request. */
  onPass(listener: () => void) {
    this.#listeners.push(listener)
  }
}
