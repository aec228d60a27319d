import type { Image } from '#shared/records/image.ts'
import type { Item } from '#shared/records/item.ts'
import type { Tag, TagInput } from '#shared/records/tag.ts'
import type { Clock } from '../clock.ts'
import type { Queryable } from '../database/queryable.ts'
import type { SqliteImageRepo } from '../images/image-repo.ts'
import type { SqliteItemRepo } from '../items/item-repo.ts'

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
