import { SerialQueue } from '#shared/serial-queue.ts'

/** The field in which the lines are typed. */
interface LineField<Line> {
  isEmpty(): boolean
  show(line: Line): void
  /** Gets all lines that are not stored yet, whenever one comes or goes, for the local draft. */
  keep(lines: Line[]): void
}

/**
 * Stores typed lines one after another while the field is free for the next one. A refused line comes back to the
 * field as soon as that is empty and nothing else waits.
 */
export class LineQueue<Line> {
  readonly #store: (line: Line) => Promise<boolean>
  readonly #field: LineField<Line>
  readonly #jobs = new SerialQueue()
  readonly #waiting: Line[] = []
  readonly #refused: Line[] = []

  /** `store` answers false for a line that has to come back. */
  constructor(store: (line: Line) => Promise<boolean>, field: LineField<Line>) {
    this.#store = store
    this.#field = field
  }

  get busy(): boolean {
    return this.#waiting.length > 0
  }

  /** Whether a refused line waits for room in the field. */
  get refused(): boolean {
    return this.#refused.length > 0
  }

  has(line: Line): boolean {
    return this.#waiting.includes(line)
  }

  /** Ends when nothing waits any more. */
  add(line: Line): Promise<void> {
    this.#waiting.push(line)
    this.#keep()
    void this.#jobs.run(async () => {
      const stored = await this.#store(line)
      this.#waiting.shift()
      if (!stored) this.#refused.push(line)
      this.#keep()
      if (!this.busy) this.offer()
    })
    return this.idle()
  }

  /** Shows the next refused line, if there is room for it. */
  offer(): void {
    if (!this.refused || !this.#field.isEmpty()) return
    this.#field.show(this.#refused.shift()!)
    this.#keep()
  }

  async idle(): Promise<void> {
    while (this.busy) await this.#jobs.idle()
  }

  #keep(): void {
    this.#field.keep([...this.#refused, ...this.#waiting])
  }
}
