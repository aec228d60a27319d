import type { Image } from '#shared/records/image.ts'
import type { Item } from '#shared/records/item.ts'
import type { NoteViewConfig, SavedView, TaskViewConfig } from '#shared/records/saved-view.ts'
import type { Section } from '#shared/records/section.ts'
import { cardKey, type VeskCard } from '#shared/records/vesk-card.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import type { Catalog } from '../catalog/catalog.ts'
import { announceBinnedItem } from '../navigation/binned-items.ts'
import type { Flush } from '../navigation/checks.ts'
import { failureText } from '../ui/ipc-error.ts'
import { keepSame } from '../ui/keep-same.ts'
import { Model } from '../ui/model.ts'
import { NewestRead } from '../ui/reading.ts'
import { todayKey } from '../view/days.ts'
import { byText } from '../view/order.ts'
import { Composer, type Draft } from './composer.ts'
import { readFolded, rememberFolded } from './folding.ts'
import { type CardSide, type Held, hold, homeOf, realPlace, shownCards } from './held-card.ts'
import { type Renaming, SectionRename } from './section-rename.ts'
import { veskTaskOrder } from './task-order.ts'

/** What the board was last drawn with. */
export interface BoardHost {
  workspaceId: string
  /** The vesk is gone: nothing about its cards can be stored any more. */
  deleted: boolean
  itemRev: number
  openItemId: string | null
  sessionStartedAt?: string | undefined
  catalog: Catalog
  canLeaveItem: Flush
  /** Settles the look of the room. */
  flushRoom: Flush
  onOpenItem: (id: string) => void
  onItemsChanged: () => void
  onResourcesChanged: () => Promise<unknown>
}

export interface BoardState {
  /** In the order in which they are shown; null until they were read. */
  cards: VeskCard[] | null
  items: Item[]
  /** The tasks of each task list, in the order in which they are shown. */
  lists: ReadonlyMap<string, Item[]>
  sections: Section[]
  taskViews: SavedView<TaskViewConfig>[]
  noteViews: SavedView<NoteViewConfig>[]
  images: Image[]
  /** The revision that all this belongs to; null until it was read. */
  loadedAt: number | null
  today: string
  /** Why the last write failed, apart from why the board couldn't be read. */
  error: string | null
  loadError: string | null
  /** Writes have been under way for so long that it has to be said. */
  saving: boolean
  adding: Draft | null
  /** New tasks that have left their field and aren't stored yet. */
  waiting: string[]
  renaming: Renaming | null
  /** What was being typed when its section was deleted elsewhere. It stays as a draft on this device. */
  orphaned: Renaming | null
  /** The section whose deletion waits for the user's answer. */
  deleting: Section | null
  /** What is being written is on its way: its fields stand still. */
  addBusy: boolean
  renameBusy: boolean
  dragged: string | null
  target: string | null
  folded: ReadonlySet<string>
  tag: string | undefined
  notice: string | null
  held: Held | null
  /** The item last opened from a saved view, whose card has no place to edit it in. */
  widgetItem: string | null
  /** A card to bring into view as soon as it is there. */
  reveal: string | null
  /** A card that was moved, to which the focus returns. */
  moved: { key: string; control: MoveControl } | null
}

export type MoveControl = 'menu' | 'grip'

/** What a board showed when it was left. */
export type KnownBoard = Pick<
  BoardState,
  'cards' | 'items' | 'sections' | 'taskViews' | 'noteViews' | 'images' | 'loadedAt'
>

export interface BoardDeps {
  api: Pick<OrvanelApi, 'items' | 'veskCards' | 'taskViews' | 'noteViews' | 'images' | 'workspaces'>
  readItems(workspaceId: string): Promise<Item[]>
  focused(): Element | null
  /** Waits until nothing may move under a pressed pointer. */
  released(): Promise<void>
}

/** Anything shorter passes unnoticed. */
const NOTICEABLE_MS = 200

/** The board of one vesk behind its screen: what it shows, and the writes that change it, one after another. */
export class BoardModel extends Model<BoardState> {
  host!: BoardHost
  readonly deps: BoardDeps
  readonly composer = new Composer(this)
  readonly rename = new SectionRename(this)
  /** False while the open picture's tags hold something unsaved, which they then say. */
  pictureGuard: { current: () => boolean | Promise<boolean> } = { current: () => true }
  /** The cards as the main process last answered them. */
  #board: VeskCard[] = []
  #answers = 0
  readonly #reads = new NewestRead()
  readonly #writes = new SerialQueue()
  #pendingWrites = 0
  /** The pictures whose originals could not be saved to the disk, each with the reason. */
  readonly #unsaved = new Map<string, string>()
  readonly #toggling = new Set<string>()
  readonly #orders = new Map<string, string[]>()
  #inPlace: string | null = null

  /** Begins with what the window knows of the board already, if it does. */
  constructor(deps: BoardDeps, workspaceId: string, known?: KnownBoard) {
    super({ ...EMPTY, folded: readFolded(workspaceId), today: todayKey() })
    this.deps = deps
    if (!known) return
    this.#board = known.cards ?? []
    this.#show(known)
    // What has come since then stands by its date as well.
    this.#orders.clear()
  }

  known(): KnownBoard {
    const { items, sections, taskViews, noteViews, images, loadedAt } = this.state
    return { cards: this.#board, items, sections, taskViews, noteViews, images, loadedAt }
  }

  // ---- Reading

  /** Reads all that the board shows. Only the newest read has a say; a failure stands on the board. */
  readonly load = async (): Promise<void> => {
    const isNewest = this.#reads.begin()
    const answers = this.#answers
    const { workspaceId, itemRev } = this.host
    const { veskCards, items: itemsApi, taskViews, noteViews, images } = this.deps.api
    const here = (row: { workspaceId: string | null }) => row.workspaceId === workspaceId
    try {
      const [cards, items, sections, savedTaskViews, savedNoteViews, pictures] = await Promise.all([
        veskCards.list(workspaceId),
        this.#readItems(),
        itemsApi.listSections(),
        taskViews.list(),
        noteViews.list(),
        images.list(workspaceId),
      ])
      await this.deps.released()
      if (!isNewest()) return
      const before = this.state
      const { openItemId } = this.host
      const heldSection = (section: Section) => cardKey('section', section.id) === before.held?.key
      // A write has been answered meanwhile, which this read may not know of.
      if (answers !== this.#answers) return this.load()
      this.#board = cards
      this.#show({
        items: keepSame(
          before.items,
          withLeftOver(items, before.items, ({ id }) => id === openItemId),
        ),
        sections: keepSame(
          before.sections,
          withLeftOver(sections.filter(here), before.sections, heldSection),
        ),
        taskViews: keepSame(before.taskViews, savedTaskViews),
        noteViews: keepSame(before.noteViews, savedNoteViews),
        images: keepSame(before.images, pictures),
        loadedAt: itemRev,
        loadError: null,
        today: todayKey(),
      })
    } catch (failure) {
      if (isNewest()) this.set({ loadError: failureText(failure) })
    }
  }

  /** The open tasks and the notes, and what was finished today or since the running session began. */
  async #readItems(): Promise<Item[]> {
    const { items } = this.deps.api
    const { workspaceId, sessionStartedAt } = this.host
    const found = [...(await this.deps.readItems(workspaceId))]
    if (sessionStartedAt) {
      const known = new Set(found.map(({ id }) => id))
      const finished = await items.candidates(workspaceId, sessionStartedAt)
      found.push(...finished.filter(({ id }) => !known.has(id)))
    }
    return found.sort((a, b) => byText(a.createdAt, b.createdAt) || byText(a.id, b.id))
  }

  /** Drops the answers that are still under way. */
  dropLoads(): void {
    this.#reads.cancel()
  }

  /** Takes the cards that a write has answered. */
  acceptCards(cards: VeskCard[], also: Partial<BoardState> = {}): void {
    this.#answers++
    this.#board = cards
    this.#show(also)
  }

  /** Shows the board's cards, with the tasks in them, after `change`. */
  #show(change: Partial<BoardState>): void {
    const next = { ...this.state, ...change }
    const held = this.#heldIn(next)
    const before = this.state.cards
    // A card that has only moved stays the same object, and is not drawn again.
    const byKey = new Map(before?.map(card => [card.key, card]))
    const shown = shownCards(this.#board, before ?? [], held).map(card => byKey.get(card.key) ?? card)
    const cards = before && sameRows(before, shown) ? before : shown
    this.set({ ...change, held, cards, lists: this.#lists(next.items, cards, held) })
    this.#rescueInput(cards)
  }

  /** A field goes with its section's card. Out of sight it could not be cancelled, and would block leaving. */
  #rescueInput(cards: readonly VeskCard[]): void {
    const { adding, renaming } = this.state
    const gone = (sectionId: string) => !cards.some(({ key }) => key === cardKey('section', sectionId))
    if (renaming && gone(renaming.section.id)) this.rename.abandon()
    if (adding?.sectionId && gone(adding.sectionId)) {
      this.set({ adding: { ...adding, sectionId: null } })
      this.reveal(cardKey('tasks', null))
    }
  }

  #heldIn({ held, items }: BoardState): Held | null {
    if (held?.id === this.#inPlace) return held
    const item = items.find(({ id }) => id === this.#inPlace)
    return item ? hold(item) : null
  }

  /** Says which item is edited where it stands. Its card is the one it stands in at this moment. */
  editInPlace(id: string | null): void {
    if (id === this.#inPlace) return
    this.#inPlace = id
    this.#show({})
  }

  #lists(items: readonly Item[], cards: readonly VeskCard[], held: Held | null): BoardState['lists'] {
    const found = new Map<string, Item[]>()
    for (const { key, kind } of cards) if (kind === 'tasks' || kind === 'section') found.set(key, [])
    for (const item of items) found.get(item.id === held?.id ? held.key : homeOf(item))?.push(item)
    for (const [key, tasks] of found) {
      const order = veskTaskOrder(tasks, this.#orders.get(key))
      this.#orders.set(key, order)
      const byId = new Map(tasks.map(task => [task.id, task]))
      const ordered = order.map(id => byId.get(id)!)
      const before = this.state.lists.get(key)
      found.set(key, before && sameRows(before, ordered) ? before : ordered)
    }
    return found
  }

  // ---- Writing

  /** Runs a write after those before it, whatever became of them. True once it is done; a failure is shown. */
  enqueue(work: () => Promise<unknown>): Promise<boolean> {
    const noticed = setTimeout(() => this.set({ saving: true }), NOTICEABLE_MS)
    this.#pendingWrites++
    return this.#writes.run(async () => {
      try {
        await work()
        // Another write doesn't make up for a file that is missing.
        this.set({ error: this.#reasonUnsaved() })
        return true
      } catch (failure) {
        return this.fail(failure)
      } finally {
        clearTimeout(noticed)
        this.#pendingWrites--
        if (this.#pendingWrites === 0 && this.state.saving) this.set({ saving: false })
      }
    })
  }

  fail(failure: unknown): false {
    this.set({ error: failureText(failure) })
    return false
  }

  /** Whether the board may change: it is there, and nothing that is being written would be lost. */
  readonly ready = async (): Promise<boolean> => {
    const { catalog, canLeaveItem } = this.host
    return (
      (await catalog.settled()) &&
      !this.host.deleted &&
      (await this.pictureGuard.current()) &&
      (await canLeaveItem()) &&
      (await this.rename.finish()) &&
      (await this.composer.submit())
    )
  }

  /** Saves all that is pending. */
  readonly flush = async (): Promise<boolean> => {
    const settled =
      (await this.pictureGuard.current()) &&
      (await this.host.flushRoom()) &&
      (await this.rename.finish()) &&
      (await this.composer.submit())
    if (!settled) return false
    await this.#writes.idle()
    return true
  }

  /** Answers a failure. One that has left nothing to save, as a refused move, is over with that. */
  readonly saveAgain = async (): Promise<boolean> => {
    const pictures = this.state.images.filter(({ id }) => this.#unsaved.has(id))
    this.#unsaved.clear()
    this.set({ error: null })
    const saved = await this.flush()
    for (const { id } of pictures) await this.savePicture(id)
    return saved
  }

  /** Saves a picture's original where the user chooses. */
  readonly savePicture = async (id: string): Promise<void> => {
    const reason = await this.deps.api.images.saveOriginal(id).then(() => null, failureText)
    const repeated = this.#unsaved.delete(id)
    if (reason) this.#unsaved.set(id, reason)
    if (reason || repeated) this.set({ error: reason ?? this.#reasonUnsaved() })
  }

  #reasonUnsaved(): string | null {
    return this.#unsaved.values().next().value ?? null
  }

  /** Moves a card beside another one. */
  readonly move = (key: string, place: CardSide, control?: MoveControl): Promise<void> =>
    this.#arrange(key, () => place, control)

  /** Finds the place only when its turn has come: the moves before it may have changed the neighbours. */
  async #arrange(key: string, find: () => CardSide | null, control: MoveControl = 'menu'): Promise<void> {
    if (this.state.tag || !(await this.ready())) return
    await this.enqueue(async () => {
      const place = find()
      if (!place) return
      const seen = this.#board.map(card => card.key)
      const shown = (this.state.cards ?? []).map(card => card.key)
      const to = realPlace(place, key, shown, seen)
      if (!to || !seen.includes(key)) return
      try {
        const { workspaceId } = this.host
        this.acceptCards(await this.deps.api.veskCards.move(workspaceId, key, to, seen))
      } catch (failure) {
        // The next attempt starts from the order as it is.
        await this.load()
        throw failure
      } finally {
        this.set({ moved: { key, control } })
      }
    })
  }

  /** Moves a card past the one above or below it. */
  readonly moveBy = (key: string, step: -1 | 1, control?: MoveControl): Promise<void> =>
    this.#arrange(
      key,
      () => {
        const cards = this.state.cards ?? []
        // A card that is only left over is no neighbour to change places with.
        const real = ({ key: other }: VeskCard) =>
          other === key || this.#board.some(card => card.key === other)
        const order = cards.filter(real)
        const beside = order[order.findIndex(card => card.key === key) + step]
        return beside ? (step < 0 ? { before: beside.key } : { after: beside.key }) : null
      },
      control,
    )

  /** A drop in the upper half of a card goes above it. */
  readonly drop = async (target: string, upperHalf: boolean): Promise<void> => {
    const { dragged } = this.state
    this.endDrag()
    if (!dragged || dragged === target) return
    await this.move(dragged, upperHalf ? { before: target } : { after: target }, 'grip')
  }

  readonly endDrag = (): void => {
    if (this.state.dragged || this.state.target) this.set({ dragged: null, target: null })
  }

  /** Folds or unfolds a task list; what is being written in it is saved first. */
  readonly collapse = async (key: string): Promise<void> => {
    if (!(await this.host.canLeaveItem()) || !(await this.composer.submit())) return
    const folded = new Set(this.state.folded)
    if (!folded.delete(key)) folded.add(key)
    this.set({ folded })
    rememberFolded(this.host.workspaceId, folded)
  }

  /** Brings a card into view, unfolded for as long as the board is open. */
  reveal(key: string): void {
    const folded = new Set(this.state.folded)
    this.set({ reveal: key, ...(folded.delete(key) && { folded }) })
  }

  readonly toggle = async (id: string): Promise<void> => {
    // Until the row shows what the first click did, another one would undo it.
    if (this.#toggling.has(id)) return
    this.#toggling.add(id)
    try {
      if (!(await this.host.canLeaveItem())) return
      await this.deps.api.items.toggle(id)
      await this.load()
      this.host.onItemsChanged()
    } catch (failure) {
      this.fail(failure)
    } finally {
      this.#toggling.delete(id)
    }
  }

  /** What had the focus when an item was opened from the board. */
  opener: Element | null = null

  readonly openCard = (id: string): void => {
    this.opener = this.deps.focused()
    this.set({ widgetItem: null })
    this.host.onOpenItem(id)
  }

  readonly openFromView = async (id: string): Promise<void> => {
    this.opener = this.deps.focused()
    if (!(await this.host.canLeaveItem())) return
    this.set({ widgetItem: id })
    this.host.onOpenItem(id)
  }

  readonly chooseTag = async (tag: string | undefined): Promise<void> => {
    if (await this.ready()) this.set({ tag, notice: null })
  }

  // ---- Sections, notes and views

  readonly askToDeleteSection = async (section: Section): Promise<void> => {
    if (await this.ready()) this.set({ deleting: section })
  }

  readonly deleteSection = async (section: Section): Promise<void> => {
    this.set({ deleting: null })
    await this.enqueue(async () => {
      await this.deps.api.items.removeSection(section.id, section)
      await this.load()
      this.host.onItemsChanged()
    })
  }

  readonly binNote = async (id: string): Promise<void> => {
    if (!(await this.ready())) return
    await this.enqueue(async () => {
      await this.deps.api.items.remove(id)
      announceBinnedItem(id)
      this.host.onItemsChanged()
      await this.load()
    })
  }

  readonly attachView = async (kind: 'task_view' | 'note_view', id: string): Promise<void> => {
    if (!(await this.ready())) return
    await this.enqueue(async () => {
      this.acceptCards(await this.deps.api.veskCards.attachView(this.host.workspaceId, kind, id))
      this.reveal(cardKey(kind, id))
    })
  }

  /** Takes a saved view or a picture file off the board. */
  readonly detach = async ({ key, kind, refId }: VeskCard): Promise<void> => {
    if (!(await this.ready())) return
    const { workspaceId, onResourcesChanged } = this.host
    const { workspaces, veskCards } = this.deps.api
    await this.enqueue(async () => {
      if (kind !== 'file') return this.acceptCards(await veskCards.detach(workspaceId, key))
      await workspaces.removeResource(workspaceId, refId!)
      await onResourcesChanged()
      await this.load()
    })
  }
}

const EMPTY: Omit<BoardState, 'folded' | 'today'> = {
  cards: null,
  items: [],
  lists: new Map(),
  sections: [],
  taskViews: [],
  noteViews: [],
  images: [],
  loadedAt: null,
  error: null,
  loadError: null,
  saving: false,
  adding: null,
  waiting: [],
  renaming: null,
  orphaned: null,
  deleting: null,
  addBusy: false,
  renameBusy: false,
  dragged: null,
  target: null,
  tag: undefined,
  notice: null,
  held: null,
  widgetItem: null,
  reveal: null,
  moved: null,
}

/** The rows just read, and what is still needed of those before. */
function withLeftOver<Row extends { id: string }>(
  rows: Row[],
  before: readonly Row[],
  needed: (row: Row) => boolean,
): Row[] {
  const left = before.find(needed)
  return left && !rows.some(({ id }) => id === left.id) ? [...rows, left] : rows
}

const sameRows = <Row>(a: readonly Row[], b: readonly Row[]) =>
  a.length === b.length && a.every((row, at) => row === b[at])
