import { Store } from './store.ts'

/** The base of a screen's model: a `Store` whose state is changed field by field. */
export class Model<State extends object> {
  readonly #store: Store<State>
  readonly get: Store<State>['get']
  readonly subscribe: Store<State>['subscribe']

  constructor(initial: State) {
    this.#store = new Store(initial)
    this.get = this.#store.get
    this.subscribe = this.#store.subscribe
  }

  get state(): State {
    return this.get()
  }

  set(change: Partial<State>): void {
    this.#store.set({ ...this.state, ...change })
  }
}
