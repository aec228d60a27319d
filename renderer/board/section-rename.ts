import { t } from '#shared/language/translate.ts'
import type { Section } from '#shared/records/section.ts'
import { seenRow } from '../ui/seen-row.ts'
import type { BoardModel } from './board-model.ts'

export interface Renaming {
  /** The section as it was when renaming started. */
  section: Section
  name: string
}

/** The model of the field that renames a section, in place of its heading. */
export class SectionRename {
  readonly #board: BoardModel
  #running: Promise<boolean> | null = null

  constructor(board: BoardModel) {
    this.#board = board
  }

  readonly start = async (section: Section): Promise<void> => {
    const board = this.#board
    if (await board.ready()) board.set({ renaming: { section, name: section.name } })
  }

  type(name: string): void {
    const { renaming, renameBusy } = this.#board.state
    if (renaming && !renameBusy) this.#board.set({ renaming: { ...renaming, name } })
  }

  readonly cancel = (): void => {
    if (!this.#board.state.renameBusy) this.#board.set({ renaming: null })
  }

  /** Closes the field because the section was deleted elsewhere. The typed name stays as a draft. */
  readonly abandon = (): void => {
    const { renaming } = this.#board.state
    if (renaming) this.#board.set({ renaming: null, orphaned: renaming })
  }

  /** Stores the new name. Returns whether nothing is unsaved. */
  readonly finish = (): Promise<boolean> => {
    this.#running ??= this.#save().finally(() => {
      this.#running = null
      if (this.#board.state.renameBusy) this.#board.set({ renameBusy: false })
    })
    return this.#running
  }

  async #save(): Promise<boolean> {
    const board = this.#board
    const { renaming } = board.state
    if (!renaming) return true
    const { section, name } = renaming
    if (board.host.deleted) {
      this.abandon()
      return true
    }
    if (!name.trim()) return board.fail(t('itemsView.saveTheSectionNameOrCancelEditing'))
    board.set({ renameBusy: true })
    return board.enqueue(async () => {
      try {
        await board.deps.api.items.renameSection(section.id, name, section)
      } catch (failure) {
        // If the section was deleted elsewhere, this closes the field.
        await board.load()
        const { renaming, sections } = board.state
        if (!renaming) return
        // The next attempt is based on the section as it is now.
        board.set({ renaming: { ...renaming, section: seenRow(section, true, sections) } })
        throw failure
      }
      board.set({ renaming: null })
      await board.load()
    })
  }
}
