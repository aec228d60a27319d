/** Calls `save` after a pause in typing, and during steady typing at least every `longestMs`. */
export class SaveTimer {
  readonly #save: () => void
  readonly #pauseMs: number
  readonly #longestMs: number
  #timer: ReturnType<typeof setTimeout> | undefined
  /** When the first edit since the last save has waited long enough. */
  #due = Infinity

  constructor(save: () => void, pauseMs: number, longestMs: number) {
    this.#save = save
    this.#pauseMs = pauseMs
    this.#longestMs = longestMs
  }

  /** To be called after each edit. */
  restart(): void {
    const now = performance.now()
    this.#due = Math.min(this.#due, now + this.#longestMs)
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.saveNow(), Math.min(this.#pauseMs, this.#due - now))
  }

  saveNow(): void {
    this.stop()
    this.#save()
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#due = Infinity
  }
}
