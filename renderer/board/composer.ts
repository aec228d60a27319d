import { docKey } from '#shared/body/document.ts'
import { typedDoc } from '#shared/body/typed-text.ts'
import { t } from '#shared/language/translate.ts'
import { cardKey } from '#shared/records/vesk-card.ts'
import { LineQueue } from '../ui/line-queue.ts'
import type { BoardModel } from './board-model.ts'

/** The content of the open add field. */
export interface Draft {
  kind: 'task' | 'note' | 'section'
  /** The section of a new task; null for none. */
  sectionId: string | null
  text: string
}

/** The key of the temporary card that contains the add field for a note or section. */
export const ADDING = 'adding:'

/** The add field of a board, for tasks, notes and sections. Only one is open at a time. */
export class Composer {
  readonly #board: BoardModel
  /** Stores tasks while the user types the next one. */
  readonly #tasks = new LineQueue<Draft>(draft => this.#store(draft), {
    isEmpty: () => !this.#board.state.adding?.text.trim(),
    show: draft => {
      const { sections } = this.#board.state
      const sectionId = sections.some(({ id }) => id === draft.sectionId) ? draft.sectionId : null
      this.#board.set({ adding: { ...draft, sectionId } })
    },
    keep: drafts => this.#board.set({ waiting: drafts.map(({ text }) => text) }),
  })
  #running: Promise<boolean> | null = null

  constructor(board: BoardModel) {
    this.#board = board
  }

  readonly open = async (kind: Draft['kind'], sectionId: string | null = null): Promise<void> => {
    const board = this.#board
    if (!(await board.othersSaved())) return
    const { adding } = board.state
    // A task is stored while the next field is already open. A running `submit` would store what is typed there.
    if (this.#running || (adding && adding.kind !== 'task')) {
      if (!(await this.submit())) return
    } else if (adding?.text.trim()) {
      this.#tasks.add(adding)
    }
    board.set({ adding: { kind, sectionId, text: '' } })
    board.reveal(
      kind !== 'task' ? ADDING : sectionId ? cardKey('section', sectionId) : cardKey('tasks', null),
    )
    await this.#tasks.idle()
  }

  type(text: string): void {
    const { adding, addBusy } = this.#board.state
    if (adding && !addBusy) this.#board.set({ adding: { ...adding, text } })
  }

  readonly close = (): void => {
    const { adding, addBusy } = this.#board.state
    if (addBusy) return
    // The error belongs to the discarded text.
    this.#board.set({ adding: null, ...(adding?.text.trim() && { error: null }) })
    this.#tasks.offer()
  }

  /** Handles Enter: stores a task and empties the field for the next one. A note or section also closes it. */
  readonly enter = async (): Promise<void> => {
    const { adding, addBusy } = this.#board.state
    if (adding?.kind !== 'task' || addBusy) return void this.submit()
    if (adding.text.trim()) {
      this.#board.set({ adding: { ...adding, text: '' } })
      await this.#tasks.add(adding)
    } else if (!this.#tasks.busy) {
      this.close()
    }
  }

  /** Handles the “Add” button: like Enter, but also closes a task's field. */
  readonly add = (): void => {
    const isTask = this.#board.state.adding?.kind === 'task'
    this.enter()
    if (isTask) this.close()
  }

  /**
   * Called when the field loses the focus: closes an empty task field, but not during a click, nor if the user has
   * returned to it meanwhile.
   */
  readonly leave = async (): Promise<void> => {
    const { adding } = this.#board.state
    if (adding?.kind !== 'task' || adding.text.trim()) return
    await this.#tasks.idle()
    const { released, focused } = this.#board.deps
    await released()
    if (adding === this.#board.state.adding && !focused()?.matches('.composer .field')) this.close()
  }

  /** Stores the typed text. Returns whether nothing is unsaved. */
  readonly submit = (): Promise<boolean> => {
    this.#running ??= this.#save().finally(() => {
      this.#running = null
    })
    return this.#running
  }

  async #save(): Promise<boolean> {
    const board = this.#board
    await this.#tasks.idle()
    for (;;) {
      this.#tasks.offer()
      const { adding } = board.state
      if (!adding?.text.trim()) {
        if (adding) board.set({ adding: null })
        return true
      }
      board.set({ addBusy: true })
      const stored = await this.#store(adding, { adding: null })
      board.set({ addBusy: false })
      if (!stored) return false
    }
  }

  /** `after` is the state to set once the text is stored. */
  async #store(draft: Draft, after: { adding?: null } = {}): Promise<boolean> {
    const board = this.#board
    const { catalog } = board.host
    if (!(await catalog.settled())) return board.fail(catalog.error ?? t('catalog.loading'))
    try {
      await this.#create(draft)
    } catch (failure) {
      return board.fail(failure)
    }
    // The error of a refused text stays until the text has returned to the field.
    board.set({ ...(!this.#tasks.refused && { error: null }), ...after })
    board.host.onItemsChanged()
    await board.load()
    return true
  }

  async #create({ kind, sectionId, text }: Draft): Promise<void> {
    const board = this.#board
    const { workspaceId, deleted } = board.host
    const { items, veskCards } = board.deps.api
    const note = () => ({ title: '', doc: docKey(typedDoc(text)) })
    if (kind === 'section') {
      if (deleted) throw new Error(t('veskBoard.veskUnavailable'))
      const section = await items.createSection(workspaceId, text)
      board.reveal(cardKey('section', section.id))
    } else if (kind === 'note' && !deleted) {
      const { item, cards } = await veskCards.createNote(workspaceId, note())
      board.acceptCards(cards, { items: [...board.state.items.filter(({ id }) => id !== item.id), item] })
      board.reveal(cardKey('note', item.id))
    } else {
      // If the vesk was deleted, the new item has none.
      const place = { workspaceId: deleted ? null : workspaceId, kind }
      if (kind === 'note') await items.create({ ...place, ...note() })
      else await items.create({ ...place, title: text, body: null, sectionId: deleted ? null : sectionId })
    }
  }
}
