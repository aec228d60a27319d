import type { Clock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type { SqliteImageRepo } from '#main/images/image-repository.ts'
import type { SqliteItemRepo } from '#main/items/item-repository.ts'
import type { Image } from '#shared/records/image.ts'
import type { Item } from '#shared/records/item.ts'
import type { Tag, TagInput } from '#shared/records/tag.ts'

export interface TagDeps {
  db: Queryable
  items: SqliteItemRepo
  images: SqliteImageRepo
  clock: Clock
}

export class TagService {
  constructor(_deps: TagDeps) {}
  declare list: () => Promise<Tag[]>
  declare rename: (key: string, name: string, seen: Tag[]) => Promise<void>
  declare remove: (key: string, seen: Tag[]) => Promise<void>
  declare usage: (key: string) => Promise<{ items: number; images: number }>
  declare setItem: (id: string, input: TagInput) => Promise<Item>
  declare setImage: (id: string, input: TagInput) => Promise<Image>
}
