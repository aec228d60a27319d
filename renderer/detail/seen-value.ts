/**
 * The value that the user last saw. Writes send it, and are refused if the stored value differs. Between a write and the
 * next read, it is the written value.
 */
export class SeenValue<Value> {
  #shown: string | undefined
  #seen!: Value

  /** Call it with the displayed value after each render. */
  show(value: Value): void {
    const text = JSON.stringify(value)
    if (text !== this.#shown && text !== JSON.stringify(this.#seen)) this.#seen = value
    this.#shown = text
  }

  get seen(): Value {
    return this.#seen
  }

  /** Call it with the value that the service returned after a write. */
  wrote(value: Value): void {
    this.#seen = value
  }
}
