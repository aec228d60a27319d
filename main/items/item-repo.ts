import type { Completion, Item } from '#shared/records/item.ts'
import type { Section } from '#shared/records/section.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import type { Queryable } from '../database/queryable.ts'

export class SqliteItemRepo {
  constructor(_db: Queryable) {}
  declare listTimeboxes: (includeDeleted?: boolean) => Promise<Timebox[]>
  declare putTimebox: (block: Timebox) => Promise<void>
  declare listSections: () => Promise<Section[]>
  declare getSection: (id: string) => Promise<Section | null>
  declare insertSection: (section: Section) => Promise<void>
  declare updateSection: (section: Section) => Promise<void>
  declare deleteSection: (id: string, at: string) => Promise<void>
  declare list: () => Promise<Item[]>
  declare listByWorkspace: (workspaceId: string) => Promise<Item[]>
  declare listDirty: () => Promise<Item[]>
  declare get: (id: string) => Promise<Item | null>
  declare insert: (item: Item) => Promise<void>
  declare update: (item: Item) => Promise<void>
  declare delete: (id: string, at: string) => Promise<void>
  declare listTrashed: () => Promise<Item[]>
  declare getDeleted: (id: string) => Promise<Item | null>
  declare addCompletion: (completion: Completion) => Promise<void>
  declare removeCompletion: (itemId: string, round: string) => Promise<void>
  declare completions: (itemId: string) => Promise<Completion[]>
}
