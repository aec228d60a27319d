import { refusal } from '#shared/language/refusal.ts'
import { isUuid, parseJson } from './reading.ts'

export const MAX_TAGS_OF_A_ROW = 20

/** The ids in a stored or parsed list, each once. Unreadable entries are ignored. */
export function readTagIds(raw: unknown): string[] {
  const list = typeof raw === 'string' ? parseJson(raw) : raw
  if (!Array.isArray(list)) return []
  return [...new Set(list.filter(entry => typeof entry === 'string'))]
}

/** Whether two lists share a tag. Another device may have written its ids in capitals. */
export const shareTag = (ids: readonly string[], others: readonly string[]): boolean =>
  ids.some(id => others.some(other => other.toLowerCase() === id.toLowerCase()))

/** A list of at most `limit` different tag ids, in lower case; refuses anything else. */
export function validateTagIds(value: unknown, limit = MAX_TAGS_OF_A_ROW): string[] {
  if (!Array.isArray(value) || value.length > limit) throw refusal('tagsDamaged')
  const ids = value.map(entry => {
    if (!isUuid(entry)) throw refusal('tagsDamaged')
    return entry.toLowerCase()
  })
  if (new Set(ids).size !== ids.length) throw refusal('tagsDamaged')
  return ids
}
