import { t } from '#shared/language/translate.ts'
import { LineQueue } from '../ui/line-queue.ts'
import type { ItemsModel } from './items-model.ts'
import { type LineHint, lineHint, newItemDefaults, type SlotPage } from './slots.ts'

/** Where the add field is open. */
export interface LinePlace {
  slot: string
  /** The group's heading and index, so that the field stays there when the group becomes empty. */
  group?: { label: string | null; index: number }
}

/** The page's open add field. Each edit creates a new object, with the same `at`. */
export interface OpenLine {
  at: LinePlace
  text: string
}

/** The add field. It stores new items one after another while the user types the next one. */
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

  /** Opens an empty field, also while texts are being stored. A text that was refused keeps its field. */
  async open(at: LinePlace): Promise<void> {
    const line = this.#line
    if (line?.text.trim() && !this.#lines.has(line) && !(await this.flush())) return
    this.#set({ at, text: '' })
    this.#lines.opened()
  }

  /** Opens the field in the page's head, unless there is other unsaved input. */
  async openHead(): Promise<void> {
    const line = this.#line
    const isOpen = line?.at.slot === 'head'
    if (!(isOpen && !line.text.trim()) && !(await this.#othersSaved())) return
    await this.open({ slot: 'head' })
    // The press took the focus from the field.
    if (isOpen) this.#page.deps.focus('add')
  }

  type(text: string): void {
    if (this.#line) this.#set({ ...this.#line, text })
  }

  close(): void {
    this.#set(null)
  }

  /** Closes the field and clears its error. Then shows the next refused text, if there is one. */
  cancel(): void {
    this.#page.set({ adding: null, error: null })
    this.#lines.offer()
  }

  /** Called when the field loses the focus. */
  async leave(): Promise<void> {
    const line = this.#line
    if (line?.text.trim()) return this.submit(true)
    // Wait, since a refused text returns to this field.
    await this.#lines.idle()
    this.#lines.offer()
    await this.#page.deps.rowsMayMove()
    if (line) this.#fold(line)
  }

  /** Closes the field after it was left. If the user has returned to it meanwhile, only empties it. */
  #fold(line: OpenLine): void {
    if (line !== this.#line) return
    if (this.#page.deps.hasFocus('add')) this.#set({ at: line.at, text: '' })
    else this.close()
  }

  /**
   * Creates the typed item, or closes an empty field. The field is empty at once, for the next one. With `fold`, it keeps
   * its text until that is stored, and then closes.
   */
  async submit(fold: boolean): Promise<void> {
    const line = this.#line
    if (!line) return
    // Leaving the field after Enter must not create another item.
    if (this.#lines.has(line)) return this.#lines.idle()
    if (!line.text.trim()) return this.#lines.isSlip ? this.#lines.idle() : this.cancel()
    if (fold) return this.#lines.add(line)
    this.#set({ at: line.at, text: '' })
    await this.#lines.add(line, this.#page.deps.entryPause)
  }

  async #store(line: OpenLine): Promise<boolean> {
    const page = this.#page
    // The press that left the field must not miss its target because the error line has gone.
    await page.deps.released()
    if (!this.#lines.refused) page.set({ error: null })
    const created =
      (await page.catalogReady()) &&
      (await page.attempt(async () => {
        const { kind, catalog } = page.host
        const defaults = newItemDefaults(line.at.slot, this.#slotPage(), catalog.states ?? [])
        await page.deps.api.items.create({ title: line.text.trim(), kind, ...defaults })
      }))
    // With `fold`, the refused text is still in the field, so it needn't return there.
    if (!created) return line === this.#line
    await page.deps.rowsMayMove()
    this.#fold(line)
    await page.refresh()
    // The new row may have pushed the field out of view.
    if (this.#line) page.deps.reveal('add')
    return true
  }

  hint({ at, text }: OpenLine): LineHint | null {
    return lineHint(at.slot, text, this.#slotPage())
  }

  /** True if no new item, section name or tag name is unsaved. Otherwise shows an error and focuses the field. */
  readonly flush = async (): Promise<boolean> => {
    const page = this.#page
    if (!(await this.#othersSaved())) return false
    await this.#lines.idle()
    this.#lines.offer()
    if (!this.#line?.text.trim()) return true
    if (!page.state.error) page.set({ error: t('itemsView.saveTheItemOrCancelEditing') })
    page.deps.focus('add')
    return false
  }

  /** The same for the names only. */
  async #othersSaved(): Promise<boolean> {
    return (await this.#page.tagGuard.current()) && (await this.#page.section.flush())
  }

  get #line(): OpenLine | null {
    return this.#page.state.adding
  }

  #set(adding: OpenLine | null): void {
    this.#page.set({ adding })
  }

  #slotPage(): SlotPage {
    const { host, state } = this.#page
    // Not `today` of the page, which may be out of date just after midnight or after sleep.
    return { ...host, sections: state.sections, now: new Date() }
  }
}
