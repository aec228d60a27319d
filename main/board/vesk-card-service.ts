import type { Clock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type { SqliteItemRepo } from '#main/items/item-repository.ts'
import type { ItemService } from '#main/items/item-service.ts'
import type { Image } from '#shared/records/image.ts'
import type { Item, ItemInput } from '#shared/records/item.ts'
import type { Section } from '#shared/records/section.ts'
import type { CardPlace, VeskCard } from '#shared/records/vesk-card.ts'
import type { BoardLayout } from './board-store.ts'

export interface VeskCardDeps {
  db: Queryable
  items: ItemService
  itemRepo: SqliteItemRepo
  workspaces: { get(id: string): Promise<BoardVesk | null> }
  kv: { get(key: string): Promise<string | null>; set(key: string, value: string): Promise<void> }
  clock: Clock
  /** Whether the cards of the user's other devices have arrived once; always true without device sync. */
  ready(): boolean
  /** The board layout an older version kept on this device. */
  legacy(workspaceId: string): Promise<BoardLayout | null>
}

export interface BoardVesk {
  id: string
  resources: { id: string; workspaceId: string; kind: string; target: string; sortOrder: number }[]
}

export type CardNoteInput = Pick<ItemInput, 'title' | 'body' | 'noteCategory'>

export class VeskCardService {
  constructor(_deps: VeskCardDeps) {}
  declare list: (workspaceId: string) => Promise<VeskCard[]>
  declare move: (workspaceId: string, key: string, place: CardPlace, seen: string[]) => Promise<VeskCard[]>
  declare attachView: (
    workspaceId: string,
    kind: 'task_view' | 'note_view',
    viewId: string,
  ) => Promise<VeskCard[]>
  declare detach: (workspaceId: string, key: string) => Promise<VeskCard[]>
  declare createNote: (
    workspaceId: string,
    input: CardNoteInput,
  ) => Promise<{ item: Item; cards: VeskCard[] }>
  declare recordImage: (image: Image) => Promise<Image>
  declare prepare: (workspaceId: string) => Promise<void>
  declare appendSection: (section: Section) => Promise<void>
  declare moveSection: (workspaceId: string, id: string, otherId: string) => Promise<void>
  declare removeSection: (workspaceId: string, sectionId: string) => Promise<void>
  declare removeFile: (workspaceId: string, resourceId: string) => Promise<void>
  declare orderedSections: (sections: Section[]) => Promise<Section[]>
  declare recordSnapshot: () => Promise<void>
}
