import { t } from '#shared/language/translate.ts'
import type { Item, ItemKind } from '#shared/records/item.ts'
import type { Section } from '#shared/records/section.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import type { Catalog } from '../catalog/catalog.ts'
import type { Flush } from '../navigation/checks.ts'
import type { Navigation } from '../navigation/navigation.ts'
import { failureText } from '../ui/ipc-error.ts'
import { keepSame } from '../ui/keep-same.ts'
import { Model } from '../ui/model.ts'
import { NewestRead } from '../ui/reading.ts'
import { DEFAULT_NOTE_VIEW, type NoteViewConfig, visibleNoteView } from '../view/note-view.ts'
import { DEFAULT_TASK_VIEW, type TaskViewConfig } from '../view/task-view.ts'
import { AddLine, type OpenLine } from './add-line.ts'
import type { RowActions } from './ItemRow.tsx'
import { Moves } from './moves.ts'
import { type SectionDraft, SectionForm } from './section-form.ts'

/** What the page was last drawn with. */
export interface ItemsHost {
  kind: ItemKind
  workspaces: WorkspaceView[]
  /** What both views show, with the vesk of the board around the page in place of their own. */
  where: string
  view: TaskViewConfig
  noteView: NoteViewConfig
  onView?: ((next: TaskViewConfig) => void) | undefined
  onNoteView?: ((next: NoteViewConfig) => void) | undefined
  itemRev: number
  onOpenItem: (id: string) => void
  onEdited: () => void
  catalog: Catalog
  navigation: Navigation | null
}

interface Dragging {
  /** The task as its row showed it when the drag began. */
  item: Item
  /** The column under the pointer. */
  over: string | null
}

export interface ItemsState {
  items: Item[]
  sections: Section[]
  /** The revision that the lists belong to; null until they have been read once. */
  loadedAt: number | null
  localView: TaskViewConfig
  localNoteView: NoteViewConfig
  adding: OpenLine | null
  /** New items that have left their line and aren't stored yet. */
  waiting: string[]
  sectionDraft: SectionDraft | null
  dragging: Dragging | null
  error: string | null
  /** Why the lists couldn't be read again, apart from what a write had to say. */
  loadError: string | null
  notice: string | null
}

export type KnownLists = Partial<Pick<ItemsState, 'items' | 'sections' | 'loadedAt'>>

export interface ItemsDeps {
  api: Pick<OrvanelApi, 'items'>
  /** The items of all vesks, or of the one to which the page is limited. */
  readItems(): Promise<Item[]>
  /** Moves the focus to a field of this page. */
  focus(field: 'add' | 'section' | 'view'): void
  /** Scrolls no further than it has to. */
  reveal(field: 'add'): void
  /** Waits until rows may move: not under a pressed pointer. */
  released(): Promise<void>
}

const EMPTY: ItemsState = {
  items: [],
  sections: [],
  loadedAt: null,
  localView: DEFAULT_TASK_VIEW,
  localNoteView: DEFAULT_NOTE_VIEW,
  adding: null,
  waiting: [],
  sectionDraft: null,
  dragging: null,
  error: null,
  loadError: null,
  notice: null,
}

/** The items page behind its screen: its lists, its writes, and what it holds that isn't saved yet. */
export class ItemsModel extends Model<ItemsState> {
  host!: ItemsHost
  readonly deps: ItemsDeps
  readonly add = new AddLine(this)
  readonly section = new SectionForm(this)
  readonly moves = new Moves(this)
  /** Asked before the add line: the tag list of the sidebar, which may hold a name. */
  tagGuard: { current: () => boolean | Promise<boolean> } = { current: () => true }
  #savedViews: Flush | null = null
  readonly #reads = new NewestRead()
  #reading = Promise.resolve()

  /** Begins with the lists that the window knows already, if it does. */
  constructor(deps: ItemsDeps, known: KnownLists = {}) {
    super({ ...EMPTY, ...known })
    this.deps = deps
    const { toggle, remove, drag, dragEnd } = this.moves
    this.cardActions = { open: id => this.host.onOpenItem(id), toggle, drag, dragEnd }
    this.rowActions = { ...this.cardActions, remove }
  }

  /** What the rows can do; the same functions for as long as the page is there. */
  readonly rowActions: RowActions
  /** On a board nothing is deleted in passing. */
  readonly cardActions: RowActions

  hasVesk = (id: string | null | undefined): boolean => this.host.workspaces.some(vesk => vesk.id === id)

  /** The page stands on a vesk that was deleted. */
  get whereMissing(): boolean {
    const { where } = this.host
    return where !== 'all' && where !== 'none' && !this.hasVesk(where)
  }

  // ---- Reading

  /** Reads the lists; only the newest read has a say, and one that it has replaced ends with it. */
  async load(): Promise<void> {
    let read = this.#read()
    this.#reading = read
    await read
    while (read !== this.#reading) {
      read = this.#reading
      // Whoever asked for that one hears of its failure.
      await read.catch(() => {})
    }
  }

  async #read(): Promise<void> {
    const isNewest = this.#reads.begin()
    const { kind, itemRev } = this.host
    const { api, readItems } = this.deps
    const lists = await Promise.all([readItems(), kind === 'task' ? api.items.listSections() : []]).catch(
      failure => {
        if (isNewest()) throw failure
      },
    )
    await this.deps.released()
    if (!lists || !isNewest()) return
    const [items, sections] = lists
    const before = this.state
    this.set({
      items: keepSame(before.items, items),
      sections: keepSame(before.sections, sections),
      loadedAt: itemRev,
      loadError: null,
    })
  }

  /** Reads the lists and says by itself when that fails. */
  readonly refresh = (): Promise<void> =>
    this.load().catch(failure => this.set({ loadError: failureText(failure) }))

  /** Drops the answers that are still under way. */
  dropLoads(): void {
    this.#reads.cancel()
  }

  // ---- Writing

  /** Runs one write and shows what came of it. True once it is written, whatever the reading after it says. */
  async op(write: () => Promise<unknown>): Promise<boolean> {
    this.set({ error: null })
    const written = await this.attempt(write)
    await this.refresh()
    if (written) this.host.onEdited()
    return written
  }

  /** True when it worked; otherwise the error line says why not. */
  async attempt(work: () => Promise<unknown>): Promise<boolean> {
    try {
      await work()
      return true
    } catch (failure) {
      this.set({ error: failureText(failure) })
      return false
    }
  }

  // ---- Leaving and changing the view

  /** Whether nothing unsaved would be lost; otherwise the page says what. */
  readonly flush = async (): Promise<boolean> =>
    (await (this.#savedViews?.() ?? true)) && (await this.add.flush())

  readonly registerSavedViews = (flush: Flush): (() => void) => {
    this.#savedViews = flush
    return () => {
      if (this.#savedViews === flush) this.#savedViews = null
    }
  }

  /** Runs a check; false too when the user has moved on to another visit meanwhile. */
  async settled(gate: Flush): Promise<boolean> {
    const memory = this.host.navigation?.visit.memory
    if (!(await gate())) return false
    const { navigation } = this.host
    return navigation?.visit.memory === memory && (navigation?.isCurrent() ?? true)
  }

  readonly changeTaskView = (patch: Partial<TaskViewConfig>): Promise<void> =>
    this.choose(() => this.applyTaskView({ ...this.host.view, ...patch }))

  readonly changeNoteView = (patch: Partial<NoteViewConfig>): Promise<void> =>
    this.#guarded(() => this.applyNoteView({ ...this.host.noteView, ...patch }))

  async #guarded(change: () => void, also: Partial<ItemsState> = {}): Promise<void> {
    if (!(await this.settled(this.flush))) return
    this.set({ notice: null, error: null, adding: null, ...also })
    change()
  }

  applyTaskView(next: TaskViewConfig): void {
    const view = shownTaskView(next)
    // Whatever follows in the same step already sees the new view.
    this.host = { ...this.host, view }
    if (this.host.onView) this.host.onView(view)
    else this.set({ localView: view })
  }

  applyNoteView(next: NoteViewConfig): void {
    const { tag, ...rest } = visibleNoteView(next)
    const noteView = tag ? { ...rest, tag } : rest
    this.host = { ...this.host, noteView }
    if (this.host.onNoteView) this.host.onNoteView(noteView)
    else this.set({ localNoteView: noteView })
  }

  /** Goes to another view, unless something unsaved would be lost. */
  choose(go: () => void): Promise<void> {
    return this.#guarded(go, { sectionDraft: null })
  }

  /** Says why a write has to wait; false while task states and tags can't be read. */
  async catalogReady(): Promise<boolean> {
    if (await this.host.catalog.settled()) return true
    this.set({ error: this.host.catalog.error ?? t('catalog.loading') })
    return false
  }
}

/** A view as it is shown and stored: without conditions that are none, and without the status of old views. */
export function shownTaskView({ status, priority, tag, ...view }: TaskViewConfig): TaskViewConfig {
  return {
    ...view,
    ...(status && { status: status === 'waiting' ? 'in_progress' : status }),
    ...(priority && (priority as string) !== 'all' && { priority }),
    ...(tag && { tag }),
  }
}
