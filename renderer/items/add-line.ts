import { t } from '#shared/language/translate.ts'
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

/** Writes new items, one at a time, and never twice: neither for a second Enter nor for leaving the field after it. */
export class AddLine {
  readonly #page: ItemsModel
  #running: Promise<void> | null = null
  /** Of the running save: whether its item is stored, so that what is typed now is another one. */
  #stored = false
  #next: OpenLine | null = null
  #foldAfter = false

  constructor(page: ItemsModel) {
    this.#page = page
  }

  /** Opens an empty line, unless the one that is open can't be given up. */
  async open(at: LinePlace): Promise<void> {
    if (this.#running || this.#line?.text.trim()) {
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
  }

  /** The focus has left the line. */
  async leave(): Promise<void> {
    const line = this.#line
    if (line?.text.trim()) return this.submit(true)
    await this.#page.deps.released()
    if (line && line === this.#line) this.close()
  }

  /** Creates what the line holds; `fold` closes it afterwards. Ends with the save it started or joined. */
  async submit(fold: boolean): Promise<void> {
    const line = this.#line
    if (this.#running) {
      if ((fold || this.#stored) && line?.text.trim()) this.#next = line
      if (fold) this.#foldAfter = true
      return this.#running
    }
    if (!line) return
    if (!line.text.trim()) return this.close()
    this.#running = this.#save(line, fold).finally(() => {
      this.#running = null
      this.#next = null
      this.#foldAfter = false
    })
    return this.#running
  }

  async #save(first: OpenLine, fold: boolean): Promise<void> {
    const page = this.#page
    page.set({ error: null })
    if (!(await page.catalogReady())) return
    for (let line: OpenLine | null = first; line; ) {
      const { at, text }: OpenLine = line
      this.#stored = false
      const created = await page.attempt(async () => {
        const { kind, catalog } = page.host
        const defaults = newItemDefaults(at.slot, this.#slotPage(), catalog.states ?? [])
        await page.deps.api.items.create({ title: text.trim(), kind, ...defaults })
      })
      if (!created) return
      // From here on the item exists: whatever fails now, the same text must not be sent again.
      this.#stored = true
      await page.deps.released()
      this.#settle(line, fold)
      await page.refresh()
      // The new row has pushed the line down, perhaps out of sight.
      if (this.#line?.at === at) page.deps.reveal('add')
      page.host.onEdited()

      const next: OpenLine | null = this.#next
      this.#next = null
      line = next && next === this.#line ? next : null
    }
  }

  /** Clears the line for the next item. A line that was edited meanwhile is another one. */
  #settle({ at, text }: OpenLine, fold: boolean): void {
    const line = this.#line
    if (line?.at !== at || line.text !== text) return
    if (this.#next === line) this.#next = null
    this.#set(fold || this.#foldAfter ? null : { at, text: '' })
  }

  hint({ at, text }: OpenLine): LineHint | null {
    return lineHint(at.slot, text, this.#slotPage())
  }

  /** Whether no line, section name or tag name would be lost; otherwise it says so and leads to the field. */
  readonly flush = async (): Promise<boolean> => {
    const page = this.#page
    if (!page.tagGuard.current()) return false
    if (!(await page.section.flush())) return false
    await this.#running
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
