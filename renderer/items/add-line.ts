import { t } from '#shared/language/translate.ts'
import { LineQueue } from '../ui/line-queue.ts'
import type { ItemsModel } from './items-model.ts'
import { type LineHint, lineHint, newItemDefaults, type SlotPage } from './slots.ts'

/** Where the line was opened. */
export interface LinePlace {
  slot: string
  /** The heading it stands under and the group's place, so that it stays there when the group empties. */
  group?: { label: string | null; index: number }
}

/** The one line of the page in which an item is being written. Each edit makes a new record of the same place. */
export interface OpenLine {
  at: LinePlace
  text: string
}

/** Writes new items, one at a time, while the next one is typed. */
export class AddLine {
  readonly #page: ItemsModel
  readonly #lines = new LineQueue<OpenLine>(line => this.#store(line), {
    isEmpty: () => !this.#line?.text.trim(),
    show: line => this.#set(line),
    keep: lines => this.#page.set({ waiting: lines.map(({ text }) => text) }),
  })

  constructor(page: ItemsModel) {
    this.#page = page
  }

  /** Opens an empty line, unless the one that is open can't be given up. */
  async open(at: LinePlace): Promise<void> {
    if (this.#lines.busy || this.#line?.text.trim()) {
      if (!(await this.flush())) return
    }
    this.#set({ at, text: '' })
  }

  /** The line under the page's head waits until nothing else is unsaved. */
  async openHead(): Promise<void> {
    if (await this.flush()) this.#set({ at: { slot: 'head' }, text: '' })
  }

  type(text: string): void {
    if (this.#line) this.#set({ ...this.#line, text })
  }

  close(): void {
    this.#set(null)
  }

  /** Gives the line up, and what was wrong with it. */
  cancel(): void {
    this.#page.set({ adding: null, error: null })
    this.#lines.offer()
  }

  /** The focus has left the line. */
  async leave(): Promise<void> {
    const line = this.#line
    if (line?.text.trim()) return this.submit(true)
    // A refused text comes back to it.
    await this.#lines.idle()
    await this.#page.deps.released()
    if (line && line === this.#line) this.close()
  }

  /**
   * Creates what the line holds. The line is free for the next item at once; with `fold` it keeps its text until that
   * is stored, and closes.
   */
  async submit(fold: boolean): Promise<void> {
    const line = this.#line
    if (!line) return
    // Neither a second Enter nor leaving the field after it creates anything more.
    if (this.#lines.has(line) || (this.#lines.busy && !line.text.trim())) return this.#lines.idle()
    if (!line.text.trim()) return this.close()
    if (!this.#lines.busy) this.#page.set({ error: null })
    if (!fold) this.#set({ at: line.at, text: '' })
    await this.#lines.add(line)
  }

  async #store(line: OpenLine): Promise<boolean> {
    const page = this.#page
    const created =
      (await page.catalogReady()) &&
      (await page.attempt(async () => {
        const { kind, catalog } = page.host
        const defaults = newItemDefaults(line.at.slot, this.#slotPage(), catalog.states ?? [])
        await page.deps.api.items.create({ title: line.text.trim(), kind, ...defaults })
      }))
    // One that was left stands in its field still.
    if (!created) return line === this.#line
    await page.deps.released()
    if (line === this.#line) this.close()
    await page.refresh()
    // The new row has pushed the line down, perhaps out of sight.
    if (this.#line?.at === line.at) page.deps.reveal('add')
    page.host.onEdited()
    return true
  }

  hint({ at, text }: OpenLine): LineHint | null {
    return lineHint(at.slot, text, this.#slotPage())
  }

  /** Whether no line, section name or tag name would be lost; otherwise it says so and leads to the field. */
  readonly flush = async (): Promise<boolean> => {
    const page = this.#page
    if (!(await page.tagGuard.current())) return false
    if (!(await page.section.flush())) return false
    await this.#lines.idle()
    this.#lines.offer()
    if (!this.#line?.text.trim()) return true
    if (!page.state.error) page.set({ error: t('itemsView.saveTheItemOrCancelEditing') })
    page.deps.focus('add')
    return false
  }

  get #line(): OpenLine | null {
    return this.#page.state.adding
  }

  #set(adding: OpenLine | null): void {
    this.#page.set({ adding })
  }

  #slotPage(): SlotPage {
    const { host, state } = this.#page
    // Not the window's clock: that may still say yesterday, just after midnight or after the device has slept.
    return { ...host, sections: state.sections, now: new Date() }
  }
}
