import { t } from '#shared/language/translate.ts'
import type { Section } from '#shared/records/section.ts'
import { seenRow } from '../ui/seen-row.ts'
import type { BoardModel } from './board-model.ts'

export interface Renaming {
  /** The section as it was when renaming started. */
  section: Section
  name: string
  /** The name set elsewhere, after it caused a conflict. */
  elsewhere?: string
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
        if (await this.#isThere(section)) {
          // Before the message is shown, so that the user can repeat it at once.
          await this.#lookAgain()
          throw failure
        }
        this.abandon()
      }
      board.set({ renaming: null })
      await board.load()
    })
  }

  /**
   * Bases the next attempt on the section as it is now. A name set elsewhere is shown beside the typed one, which may
   * then replace it.
   */
  async #lookAgain(): Promise<void> {
    const board = this.#board
    await board.load()
    const { renaming, sections } = board.state
    if (!renaming) return
    const section = seenRow(renaming.section, true, sections)
    const isRenamed = section.name !== renaming.section.name
    board.set({ renaming: { ...renaming, section, ...(isRenamed && { elsewhere: section.name }) } })
  }

  async #isThere(section: Section): Promise<boolean> {
    const { items, workspaces } = this.#board.deps.api
    const [sections, vesks] = await Promise.all([items.listSections(), workspaces.list()])
    return sections.some(({ id }) => id === section.id) && vesks.some(({ id }) => id === section.workspaceId)
  }
}
