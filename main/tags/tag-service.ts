import { randomUUID } from 'node:crypto'
import type { Clock } from '#main/clock.ts'
import type { Queryable } from '#main/database/queryable.ts'
import type { SqliteImageRepo } from '#main/images/image-repository.ts'
import type { SqliteItemRepo } from '#main/items/item-repository.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Image } from '#shared/records/image.ts'
import type { Item } from '#shared/records/item.ts'
import { type Tag, type TagChange, type TagGroup, tagGroups, tagKey, tagName } from '#shared/records/tag.ts'
import { MAX_TAGS_OF_A_ROW, readTagIds, validateTagIds } from '#shared/records/tag-ids.ts'

export interface TagDeps {
  db: Queryable
  items: SqliteItemRepo
  images: SqliteImageRepo
  clock: Clock
}

const MAX_TAGS_OF_AN_ACCOUNT = 200

/**
 * Labels for items and pictures. Tags with the same name are handled as a group, so that the user sees each
 * name once.
 */
export class TagService {
  private readonly deps: TagDeps

  constructor(deps: TagDeps) {
    this.deps = deps
  }

  list(): Promise<Tag[]> {
    return this.deps.db.getAll<Tag>(
      `SELECT id, name, created_at AS createdAt, updated_at AS updatedAt, deleted_at AS deletedAt
         FROM tags
        WHERE deleted_at IS NULL
        ORDER BY created_at, id`,
    )
  }

  /** `seen` holds the group's tags as they were shown. Renaming to another group's name merges the two. */
  async rename(key: string, name: string, seen: Tag[]): Promise<void> {
    const clean = tagName(name)
    const { db } = this.deps
    await this.edit(key, seen, (id, at) =>
      db.execute('UPDATE tags SET name = ?, updated_at = ? WHERE id = ?', [clean, at, id]),
    )
  }

  /** Items and pictures keep the ids of a removed tag, which are then ignored. */
  async remove(key: string, seen: Tag[]): Promise<void> {
    const { db } = this.deps
    await this.edit(key, seen, (id, at) =>
      db.execute('UPDATE tags SET deleted_at = ?, updated_at = ? WHERE id = ?', [at, at, id]),
    )
  }

  /** How many items and pictures have the tag, including those in the trash. */
  async usage(key: string): Promise<{ items: number; images: number }> {
    const group = tagGroups(await this.list()).find(group => group.key === key)
    const ids = new Set(group?.ids.map(id => id.toLowerCase()))
    const count = (rows: { tag_ids: string }[]) =>
      rows.filter(row => readTagIds(row.tag_ids).some(id => ids.has(id.toLowerCase()))).length
    const { db } = this.deps
    return {
      items: count(await db.getAll('SELECT tag_ids FROM items WHERE tag_ids IS NOT NULL')),
      images: count(await db.getAll('SELECT tag_ids FROM images WHERE tag_ids IS NOT NULL')),
    }
  }

  setItem(id: string, input: TagChange): Promise<Item> {
    const { db, items } = this.deps
    return db.transaction(async () => {
      const item = await items.get(id)
      if (!item) throw refusal('couldNotFindTheItem')
      const tagged: Item = {
        ...item,
        tagIds: await this.resolve(input, item.tagIds),
        updatedAt: this.stamp(),
      }
      await items.update(tagged)
      return tagged
    })
  }

  setImage(id: string, input: TagChange): Promise<Image> {
    const { db, images } = this.deps
    return db.transaction(async () => {
      const image = await images.get(id)
      if (!image || image.deletedAt) throw refusal('imageNotFound')
      const tagIds = await this.resolve(input, image.tagIds)
      const updatedAt = this.stamp()
      await db.execute('UPDATE images SET tag_ids = ?, updated_at = ? WHERE id = ?', [
        JSON.stringify(tagIds),
        updatedAt,
        id,
      ])
      return { ...image, tagIds, updatedAt }
    })
  }

  private edit(key: string, seen: Tag[], write: (id: string, at: string) => Promise<void>): Promise<void> {
    return this.deps.db.transaction(async () => {
      const tags = await this.list()
      const group = tagGroups(tags).find(group => group.key === key)
      const current = tags.filter(tag => group?.ids.includes(tag.id))
      if (!group || !Array.isArray(seen) || signature(current) !== signature(seen))
        throw refusal('tagChanged')
      const at = this.stamp()
      for (const id of group.ids) await write(id, at)
    })
  }

  /** The new tag list of a row whose current list is `current`; creates missing tags. */
  private async resolve(input: TagChange, current: string[]): Promise<string[]> {
    const { names, seen } = input ?? {}
    if (!Array.isArray(names) || !Array.isArray(seen) || !seen.every(id => typeof id === 'string')) {
      throw refusal('tagInput')
    }
    if (!sameIds(seen, current)) throw refusal('tagChanged')
    // If several names are the same tag, the last spelling is used, at the first one's position.
    const wanted = new Map(names.map(tagName).map(name => [tagKey(name), name]))
    // Another version or a merge may have left more tags than allowed; then at least one must be removed.
    const limit = Math.max(MAX_TAGS_OF_A_ROW, current.length - 1)
    if (wanted.size > limit) throw refusal('tagItemLimit')

    const tags = await this.list()
    const groups = new Map<string, TagGroup>(tagGroups(tags).map(group => [group.key, group]))
    // Ids are compared in lower case but stored unchanged: another device may have written them in capitals.
    const live = new Set(tags.map(tag => tag.id.toLowerCase()))
    const stored = new Map(current.map(id => [id.toLowerCase(), id]))
    const kept = new Map<string, string>()
    for (const id of validateTagIds(input.keep, limit)) {
      const asStored = stored.get(id)
      if (!asStored || !live.has(id)) throw refusal('tagChanged')
      kept.set(id, asStored)
    }

    const missing: string[] = []
    for (const [key, name] of wanted) {
      const ids = groups.get(key)?.ids
      if (!ids) missing.push(name)
      else if (!ids.some(id => kept.has(id.toLowerCase()))) kept.set(ids[0]!.toLowerCase(), ids[0]!)
    }
    if (kept.size + missing.length > limit) throw refusal('tagItemLimit')
    // A merge can leave more tags than allowed; existing ones can still be added and removed.
    if (missing.length > 0 && tags.length + missing.length > MAX_TAGS_OF_AN_ACCOUNT) {
      throw refusal('tagAccountLimit')
    }
    const added: string[] = []
    for (const name of missing) added.push(await this.insert(name))
    return [...kept.values(), ...added]
  }

  private async insert(name: string): Promise<string> {
    const id = randomUUID()
    const at = this.stamp()
    await this.deps.db.execute('INSERT INTO tags (id, name, created_at, updated_at) VALUES (?, ?, ?, ?)', [
      id,
      name,
      at,
      at,
    ])
    return id
  }

  private stamp(): string {
    return this.deps.clock.now().toISOString()
  }
}

const signature = (tags: Tag[]) =>
  JSON.stringify(
    tags.toSorted((a, b) => (a.id < b.id ? -1 : 1)).map(({ id, name, updatedAt }) => [id, name, updatedAt]),
  )

function sameIds(a: string[], b: string[]): boolean {
  const sorted = (ids: string[]) => JSON.stringify(ids.map(id => id.toLowerCase()).sort())
  return sorted(a) === sorted(b)
}
