import { SerialQueue } from '#shared/serial-queue.ts'

export interface DraftSnapshot {
  label: string
  /** The unsaved input as JSON, or null if there is none. A function defers serialising until the write. */
  content: string | null | (() => string | null)
}

export type SaveDraft = (id: string, label: string, content: string | null, known?: true) => Promise<unknown>

/**
 * Stores one editor's unsaved input as a draft. A draft that was sealed for an export is never overwritten: later
 * input goes into a new draft.
 */
export class DraftWriter {
  snapshot: DraftSnapshot = { label: '', content: null }
  readonly #save: SaveDraft
  #id = crypto.randomUUID()
  #saved: string | null = null
  #sealed = false
  readonly #queue = new SerialQueue()

  constructor(save: SaveDraft) {
    this.#save = save
  }

  /** Writes the current snapshot, after any earlier flushes. */
  flush(seal = false): Promise<void> {
    const snapshot = this.snapshot
    return this.#queue.run(() => this.#write(snapshot, seal))
  }

  async #write({ label, content: current }: DraftSnapshot, seal: boolean): Promise<void> {
    const content = typeof current === 'function' ? current() : current
    if (content === this.#saved && (!seal || content === null)) return
    if (this.#sealed && content !== this.#saved) {
      this.#id = crypto.randomUUID()
      this.#saved = null
      this.#sealed = false
      if (content === null) return
    }
    // The user has the words in the export, too.
    await this.#save(this.#id, label, content, seal || undefined)
    this.#saved = content
    if (seal) this.#sealed = true
  }
}
