import { logFailure } from '#shared/log.ts'
import { SerialQueue } from '#shared/serial-queue.ts'

/** An Enter that follows sooner is a slip, such as a second press. */
export const SLIP_MS = 1000

/** The field in which the lines are typed. */
interface LineField<Line> {
  isEmpty(): boolean
  show(line: Line): void
  /** Called whenever the unstored lines change, with all of them, for the local draft. */
  keep(lines: Line[]): void
}

/**
 * Stores typed lines one after another while the user types the next one. A refused line returns to the field once
 * the field and the queue are empty.
 */
export class LineQueue<Line> {
  readonly #store: (line: Line) => Promise<boolean>
  readonly #field: LineField<Line>
  readonly #jobs = new SerialQueue()
  readonly #waiting: Line[] = []
  readonly #refused: Line[] = []
  /** Set while the user may be typing on after Enter. */
  #typingOn: object | null = null
  /** When the field was opened or a line was added. */
  #usedAt = -Infinity

  /** `store` returns false for a refused line. */
  constructor(store: (line: Line) => Promise<boolean>, field: LineField<Line>) {
    this.#store = store
    this.#field = field
  }

  /** To be called when the field opens. */
  opened(): void {
    this.#usedAt = performance.now()
  }

  /** Whether Enter in the empty field is a slip: the field was only just opened, or a line added. */
  get isSlip(): boolean {
    return performance.now() - this.#usedAt < SLIP_MS
  }

  get busy(): boolean {
    return this.#waiting.length > 0
  }

  /** Whether a refused line waits for the field to be empty. */
  get refused(): boolean {
    return this.#refused.length > 0
  }

  has(line: Line): boolean {
    return this.#waiting.includes(line)
  }

  /**
   * Resolves when the queue is empty. After Enter, the next line may follow at once, and must not be joined to a refused
   * one: with `pause`, a refused line returns only after that.
   */
  async add(line: Line, pause?: () => Promise<unknown>): Promise<void> {
    const typingOn = pause ? {} : null
    this.#typingOn = typingOn
    this.#usedAt = performance.now()
    this.#waiting.push(line)
    this.#keep()
    const store = async () => {
      let stored = false
      try {
        stored = await this.#store(line)
      } finally {
        this.#waiting.shift()
        if (!stored) this.#refused.push(line)
        this.#keep()
        if (!this.busy && !this.#typingOn) this.offer()
      }
    }
    this.#jobs.run(store).catch(logFailure('storing a typed line'))
    await this.idle()
    await pause?.()
    if (typingOn && typingOn === this.#typingOn) this.offer()
  }

  /** Shows the next refused line if the field is empty. */
  offer(): void {
    this.#typingOn = null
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
