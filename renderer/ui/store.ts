/** Observable state: `get` sees a change at once; components subscribe with `useSlice` or `useSyncExternalStore`. */
export class Store<State> {
  #state: State
  readonly #listeners = new Set<() => void>()

  constructor(initial: State) {
    this.#state = initial
  }

  readonly get = (): State => this.#state

  readonly set = (next: State): void => {
    this.#state = next
    for (const listener of [...this.#listeners]) listener()
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }
}
