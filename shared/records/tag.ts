import { refusal } from '../language/refusal.ts'

/** A label for items and pictures, known to the whole account. */
export interface Tag {
  id: string
  name: string
  createdAt: string
  updatedAt: string
  deletedAt: string | null
}

/**
 * All live tags with one name. Two devices can create the same tag before they sync, so the user sees and
 * edits them as one.
 */
export interface TagGroup {
  key: string
  /** The spelling of the oldest tag. */
  name: string
  /** Oldest first. */
  ids: string[]
}

/** The new tags of a row: those it keeps, and names to add. */
export interface TagChange {
  keep: string[]
  names: string[]
  /** The row's `tagIds` as the screen showed them. */
  seen: string[]
}

export const tagKey = (name: string): string => name.trim().normalize('NFC').toLowerCase()

export function tagName(name: unknown): string {
  const clean = typeof name === 'string' ? name.trim() : ''
  if (!clean || [...clean].length > 40) throw refusal('tagName')
  return clean.normalize('NFC')
}

export function tagGroups(tags: readonly Tag[]): TagGroup[] {
  const groups = new Map<string, TagGroup>()
  for (const tag of tags.filter(tag => !tag.deletedAt).sort(byAge)) {
    const key = tagKey(tag.name)
    const group = groups.get(key)
    if (group) group.ids.push(tag.id)
    else groups.set(key, { key, name: tag.name, ids: [tag.id] })
  }
  return [...groups.values()]
}

function byAge(a: Tag, b: Tag): number {
  if (a.createdAt !== b.createdAt) return a.createdAt < b.createdAt ? -1 : 1
  return a.id < b.id ? -1 : a.id > b.id ? 1 : 0
}
