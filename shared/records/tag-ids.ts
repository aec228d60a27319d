import { refusal } from '#shared/language/refusal.ts'
import { isUuid, parseJson } from './reading.ts'

/** Thrown for a list that can't be a list of tags; the stored text stays as it is and can be repaired. */

/** The ids in a stored or parsed list, each once. For counting: whatever can't be read counts as no tags. */
export function readTagIds(raw: unknown): string[] {
  const list = typeof raw === 'string' ? parseJson(raw) : raw
  if (!Array.isArray(list)) return []
  return [...new Set(list.filter(entry => typeof entry === 'string'))]
}

/** Whether two lists name one tag alike. Another device may have written its ids in capitals. */
export const shareTag = (ids: readonly string[], others: readonly string[]): boolean =>
  ids.some(id => others.some(other => other.toLowerCase() === id.toLowerCase()))

/** A list of at most 20 different tag ids, in lower case; refuses anything else. */
export function validateTagIds(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > 20) throw refusal('tagsDamaged')
  const ids = value.map(entry => {
    if (!isUuid(entry)) throw refusal('tagsDamaged')
    return entry.toLowerCase()
  })
  if (new Set(ids).size !== ids.length) throw refusal('tagsDamaged')
  return ids
}

/** The ids of a stored `tag_ids` column, as they were written. */
export function readStoredTagIds(raw: unknown): string[] {
  if (raw === null || raw === undefined) return []
  const list = typeof raw === 'string' ? parseJson(raw) : raw
  validateTagIds(list)
  return list as string[]
}
