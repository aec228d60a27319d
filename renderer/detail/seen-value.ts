/**
 * What the user last saw of a value that is only changed while it is still so. Between a write and the read that
 * shows it, the next write compares with what this window has just written.
 */
export class SeenValue<Value> {
  #shown: string | undefined
  #seen!: Value

  /** The value as it is displayed, at every display. */
  show(value: Value): void {
    const text = JSON.stringify(value)
    if (text !== this.#shown && text !== JSON.stringify(this.#seen)) this.#seen = value
    this.#shown = text
  }

  get seen(): Value {
    return this.#seen
  }

  /** The value as the service answered it after a write. */
  wrote(value: Value): void {
    this.#seen = value
  }
}
