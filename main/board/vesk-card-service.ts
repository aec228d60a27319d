import { randomUUID } from 'node:crypto'
import type { Clock } from '#main/clock.ts'
import type { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { SqliteImageRepo } from '#main/images/image-repository.ts'
import type { SqliteItemRepo } from '#main/items/item-repository.ts'
import type { ItemService } from '#main/items/item-service.ts'
import { imageResource } from '#shared/images/picture-file.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Image } from '#shared/records/image.ts'
import type { Item, ItemInput } from '#shared/records/item.ts'
import type { Section } from '#shared/records/section.ts'
import { type CardPlace, cardKey, type VeskCard, type VeskCardKind } from '#shared/records/vesk-card.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import type { BoardLayout } from './board-layout.ts'
import { type BoardInput, orderCards, orderedSections, placedRows } from './board-order.ts'
import { legacyOrder } from './legacy-order.ts'
import { MAX_POSITION, positionBetween, spreadPositions } from './position-keys.ts'
import { SqliteVeskCardRepo, type VeskCardRow } from './vesk-card-repository.ts'

export interface VeskCardDeps {
  db: Queryable
  items: Pick<ItemService, 'create'>
  itemRepo: Pick<SqliteItemRepo, 'listSections'>
  workspaces: { get(id: string): Promise<Workspace | null> }
  kv: SqliteKvRepo
  clock: Clock
  /** Whether the cards of the user's other devices have been downloaded once; always true without device sync. */
  ready(): boolean
  /** The board as an older version laid it out on this device. */
  legacy(workspaceId: string): Promise<BoardLayout | null>
}

export type CardNoteInput = Pick<ItemInput, 'title' | 'body' | 'doc' | 'noteCategory'>

/** Set once the cards of the user's other devices have first been downloaded to this profile. */
export const CARDS_SNAPSHOT_KEY = 'sync:vesk-cards:v1'

/**
 * Keeps the order of each vesk's cards. A board has an automatic order until something is moved or added;
 * from then on each of its cards has a stored position.
 */
export class VeskCardService {
  private readonly deps: VeskCardDeps
  private readonly cards: SqliteVeskCardRepo
  private readonly images: SqliteImageRepo

  constructor(deps: VeskCardDeps) {
    this.deps = deps
    this.cards = new SqliteVeskCardRepo(deps.db)
    this.images = new SqliteImageRepo(deps.db)
  }

  list(workspaceId: string): Promise<VeskCard[]> {
    return this.deps.db.transaction(async () => {
      await this.workspace(workspaceId)
      if (await this.ready()) await this.migrate(workspaceId)
      return (await this.board(workspaceId)).cards
    })
  }

  /** Moves a card, provided that `seen`, the keys the window showed, is still the order of the board. */
  move(workspaceId: string, key: string, place: CardPlace, seen: string[]): Promise<VeskCard[]> {
    return this.deps.db.transaction(async () => {
      await this.writable(workspaceId)
      await this.migrate(workspaceId)
      const board = await this.board(workspaceId)
      const order = board.cards.map(card => card.key)
      if (!Array.isArray(seen) || !sameOrder(order, seen)) throw refusal('cardOrderChanged')
      if (!order.includes(key)) throw refusal('cardNotFound')
      if (!isPlace(place)) throw refusal('cardPlaceInvalid')

      await this.materialize(board)
      const target = 'before' in place ? place.before : 'after' in place ? place.after : null
      if (target !== null && !order.includes(target)) throw refusal('cardOrderChanged')
      if (target === key) return board.cards

      const next = order.filter(other => other !== key)
      const at = target === null ? next.length : next.indexOf(target) + ('after' in place ? 1 : 0)
      next.splice(at, 0, key)
      if (sameOrder(order, next)) return board.cards

      const between = () => keyBetween(board.positionOf(next[at - 1]), board.positionOf(next[at + 1]))
      let position = between()
      if (!position) {
        await this.spread(board)
        position = between()!
      }
      await this.setPosition(board.rows.get(key)!, position)
      return orderCards({ ...board.input, rows: [...board.rows.values()] })
    })
  }

  /** Adds a saved view to the end of the board. */
  attachView(workspaceId: string, kind: 'task_view' | 'note_view', viewId: string): Promise<VeskCard[]> {
    return this.deps.db.transaction(async () => {
      await this.writable(workspaceId)
      if (!isView(kind)) throw refusal('viewKindInvalid')
      if (!(await this.viewIds(kind)).includes(viewId)) throw refusal('viewNotFound')
      await this.migrate(workspaceId)
      const board = await this.board(workspaceId)
      if (board.rows.has(cardKey(kind, viewId))) return board.cards

      await this.materialize(board)
      await this.append(workspaceId, kind, viewId)
      return (await this.board(workspaceId)).cards
    })
  }

  /** Removes a saved view from the board; the view itself stays. */
  detach(workspaceId: string, key: string): Promise<VeskCard[]> {
    return this.deps.db.transaction(async () => {
      await this.writable(workspaceId)
      const { cards } = await this.board(workspaceId)
      const card = cards.find(card => card.key === key && isView(card.kind))
      if (!card) throw refusal('detachableViewNotFound')
      await this.remove(workspaceId, card.kind, card.refId)
      return (await this.board(workspaceId)).cards
    })
  }

  createNote(workspaceId: string, input: CardNoteInput): Promise<{ item: Item; cards: VeskCard[] }> {
    return this.deps.db.transaction(async () => {
      await this.prepare(workspaceId)
      const { title, body = null, doc, noteCategory } = input ?? {}
      if (typeof title !== 'string' || (body !== null && typeof body !== 'string')) {
        throw refusal('checkTheNoteContent')
      }
      const item = await this.deps.items.create({ title, body, doc, noteCategory, workspaceId, kind: 'note' })
      await this.append(workspaceId, 'note', item.id)
      return { item, cards: (await this.board(workspaceId)).cards }
    })
  }

  /** Stores the row of an uploaded picture, with a card at the end of its board; repeating it changes nothing. */
  recordImage(image: Image): Promise<Image> {
    return this.deps.db.transaction(async () => {
      await this.images.insertOrIgnore(image)
      const stored = await this.images.get(image.id)
      if (!stored) throw refusal('imageNotStoredHere')
      const { id, workspaceId } = stored
      if (stored.deletedAt || !(await this.deps.workspaces.get(workspaceId))) return stored
      if ((await this.board(workspaceId)).rows.has(cardKey('image', id))) return stored

      await this.writable(workspaceId)
      await this.migrate(workspaceId)
      const input = await this.targets(workspaceId)
      const others = input.images.filter(other => other.id !== id)
      await this.materialize(new Board({ ...input, images: others }))
      await this.append(workspaceId, 'image', id)
      return stored
    })
  }

  // The following methods run in their caller's transaction, which also changes the content of the cards.

  /** Stores the position of everything on the board, so that what is added next comes last. */
  async prepare(workspaceId: string): Promise<void> {
    await this.writable(workspaceId)
    await this.migrate(workspaceId)
    await this.materialize(await this.board(workspaceId))
  }

  appendSection(section: Section): Promise<void> {
    return this.append(section.workspaceId, 'section', section.id)
  }

  /** Swaps the positions of two sections; the cards between them stay where they are. */
  async moveSection(workspaceId: string, id: string, otherId: string): Promise<void> {
    await this.prepare(workspaceId)
    const board = await this.board(workspaceId)
    const row = board.rows.get(cardKey('section', id))
    const other = board.rows.get(cardKey('section', otherId))
    if (!row || !other) throw refusal('cardOrderChanged')
    if (row.position === other.position) await this.spread(board)
    const { position } = row
    await this.setPosition(row, other.position)
    await this.setPosition(other, position)
  }

  async removeSection(workspaceId: string, sectionId: string): Promise<void> {
    await this.workspace(workspaceId)
    await this.remove(workspaceId, 'section', sectionId)
  }

  async removeFile(workspaceId: string, resourceId: string): Promise<void> {
    const { resources } = await this.workspace(workspaceId)
    const resource = resources.find(resource => resource.id === resourceId)
    if (!resource) throw refusal('veskResourceNotFound')
    if (imageResource(resource)) await this.remove(workspaceId, 'file', resourceId)
  }

  async orderedSections(sections: Section[]): Promise<Section[]> {
    return orderedSections(sections, await this.cards.list())
  }

  /** Remembers that the cards of the user's other devices have been downloaded, once they have. */
  async recordSnapshot(): Promise<void> {
    await this.ready()
  }

  private async workspace(workspaceId: string): Promise<Workspace> {
    const vesk = typeof workspaceId === 'string' ? await this.deps.workspaces.get(workspaceId) : null
    if (!vesk) throw refusal('couldNotFindTheVesk')
    return vesk
  }

  /** Once true, it stays true on this profile, whatever device sync reports later. */
  private async ready(): Promise<boolean> {
    const { kv, ready } = this.deps
    if ((await kv.get(CARDS_SNAPSHOT_KEY)) === '1') return true
    if (!ready()) return false
    await kv.set(CARDS_SNAPSHOT_KEY, '1')
    return true
  }

  /** Refuses until the other devices' cards are downloaded: a position written before would override theirs. */
  private async writable(workspaceId: string): Promise<void> {
    await this.workspace(workspaceId)
    if (!(await this.ready())) throw refusal('cardsSyncing')
  }

  private async board(workspaceId: string): Promise<Board> {
    return new Board(await this.targets(workspaceId))
  }

  private async targets(workspaceId: string): Promise<BoardInput> {
    const { resources } = await this.workspace(workspaceId)
    return {
      workspaceId,
      rows: await this.cards.list(workspaceId),
      sections: await this.deps.itemRepo.listSections(),
      notes: await this.notes(workspaceId),
      images: await this.images.list(workspaceId),
      files: resources,
      taskViews: await this.viewIds('task_view'),
      noteViews: await this.viewIds('note_view'),
    }
  }

  /** Only the columns that decide the order: a board is read often, and its notes can be long. */
  private notes(workspaceId: string): Promise<BoardInput['notes']> {
    return this.deps.db.getAll(
      `SELECT id, workspace_id AS workspaceId, kind, created_at AS createdAt, deleted_at AS deletedAt
         FROM items
        WHERE workspace_id = ? AND kind = 'note' AND deleted_at IS NULL`,
      [workspaceId],
    )
  }

  private async viewIds(kind: 'task_view' | 'note_view'): Promise<string[]> {
    const rows = await this.deps.db.getAll<{ id: string }>(
      kind === 'task_view'
        ? 'SELECT id FROM task_views WHERE deleted_at IS NULL'
        : 'SELECT id FROM note_views WHERE deleted_at IS NULL',
    )
    return rows.map(row => row.id)
  }

  /** Stores a position for every card of the board without changing their order. */
  private async materialize(board: Board): Promise<void> {
    const at = this.stamp()
    for (const row of board.input.rows) {
      const placing = board.rows.get(cardKey(row.kind, row.refId))
      if (placing && placing.id !== row.id) await this.cards.tombstone(row.id, at)
    }

    const positions = completePositions(board.cards.map(card => board.positionOf(card.key)))
    for (const [index, card] of board.cards.entries()) {
      const position = positions[index]!
      const row = board.rows.get(card.key)
      if (row) await this.setPosition(row, position)
      else board.rows.set(card.key, await this.insert(board.input.workspaceId, card, position))
    }
    board.cards = board.cards.map(card => ({ ...card, placed: true }))
  }

  /** Gives the placed cards of the board new, evenly spaced keys. */
  private async spread(board: Board, cards = board.cards): Promise<void> {
    const positions = spreadPositions(cards.length)
    for (const [index, card] of cards.entries()) {
      await this.setPosition(board.rows.get(card.key)!, positions[index]!)
    }
  }

  /** Adds one card at the end of a board whose other cards all have a position. */
  private async append(workspaceId: string, kind: VeskCardKind, refId: string): Promise<void> {
    const key = cardKey(kind, refId)
    const board = await this.board(workspaceId)
    if (board.rows.has(key)) return
    const others = board.cards.filter(card => card.key !== key)
    const end = () => keyBetween(board.positionOf(others.at(-1)?.key), null)
    let position = end()
    if (!position) {
      await this.spread(board, others)
      position = end()!
    }
    await this.insert(workspaceId, { kind, refId }, position)
  }

  private async remove(workspaceId: string, kind: VeskCardKind, refId: string | null): Promise<void> {
    const at = this.stamp()
    for (const row of await this.cards.list(workspaceId)) {
      if (row.kind === kind && row.refId === refId) await this.cards.tombstone(row.id, at)
    }
  }

  private async insert(
    workspaceId: string,
    { kind, refId }: Pick<VeskCard, 'kind' | 'refId'>,
    position: string,
  ): Promise<VeskCardRow> {
    const at = this.stamp()
    const row: VeskCardRow = {
      id: randomUUID(),
      workspaceId,
      kind,
      refId,
      position,
      createdAt: at,
      updatedAt: at,
      deletedAt: null,
    }
    await this.cards.insert(row)
    return row
  }

  private async setPosition(row: VeskCardRow, position: string): Promise<void> {
    if (row.position === position) return
    await this.cards.position(row.id, position, this.stamp())
    row.position = position
  }

  /** Converts the layout that an older version stored on this device to cards, once for each vesk. */
  private async migrate(workspaceId: string): Promise<void> {
    const { kv, legacy } = this.deps
    const marker = `board-migrated:${workspaceId}`
    if (await kv.get(marker)) return
    if ((await this.cards.list(workspaceId, true)).length === 0) {
      // A layout that can't be read now is tried again at the next call.
      const layout = await legacy(workspaceId).catch(() => null)
      if (!layout) return
      const order = legacyOrder(layout, await this.targets(workspaceId))
      const positions = spreadPositions(order.length)
      for (const [index, card] of order.entries()) await this.insert(workspaceId, card, positions[index]!)
    }
    await kv.set(marker, this.stamp())
  }

  private stamp(): string {
    return this.deps.clock.now().toISOString()
  }
}

/** One board as it was read: its cards in order, and the row that places each of them. */
class Board {
  readonly input: BoardInput
  cards: VeskCard[]
  readonly rows: Map<string, VeskCardRow>

  constructor(input: BoardInput) {
    this.input = input
    this.cards = orderCards(input)
    this.rows = new Map(placedRows(input).map(row => [cardKey(row.kind, row.refId), row]))
  }

  positionOf(key: string | undefined): string | null {
    return (key !== undefined && this.rows.get(key)?.position) || null
  }
}

/** Fills the gaps in a list of positions, or renews the whole list where a gap is too small. */
function completePositions(held: (string | null)[]): string[] {
  const positions: string[] = []
  let left: string | null = null
  for (const [index, own] of held.entries()) {
    const right = own ?? held.find((position, later) => later > index && position) ?? null
    const position: string | null = own ?? keyBetween(left, right)
    if (!position) return spreadPositions(held.length)
    positions.push(position)
    left = position
  }
  return positions
}

/** Null where no key fits between the two. */
function keyBetween(left: string | null, right: string | null): string | null {
  if (left && right && left >= right) return null
  const position = positionBetween(left, right)
  return position.length > MAX_POSITION ? null : position
}

const sameOrder = (a: string[], b: unknown[]) =>
  a.length === b.length && a.every((key, index) => key === b[index])

function isPlace(place: unknown): place is CardPlace {
  if (typeof place !== 'object' || place === null) return false
  const [[name, value] = [], ...others] = Object.entries(place)
  if (others.length > 0) return false
  return name === 'end'
    ? value === true
    : (name === 'before' || name === 'after') && typeof value === 'string'
}

const isView = (kind: VeskCardKind): kind is 'task_view' | 'note_view' =>
  kind === 'task_view' || kind === 'note_view'
