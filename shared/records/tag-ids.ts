import { isUuid, parseJson } from './reading.ts'

/** Thrown for a list that can't be a list of tags; the stored text stays as it is and can be repaired. */
export const DAMAGED_TAGS = '태그를 확인하세요. 원본을 보존했으니 항목을 열어 다시 확인하세요'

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
  if (!Array.isArray(value) || value.length > 20) throw new Error(DAMAGED_TAGS)
  const ids = value.map(entry => {
    if (!isUuid(entry)) throw new Error(DAMAGED_TAGS)
    return entry.toLowerCase()
  })
  if (new Set(ids).size !== ids.length) throw new Error(DAMAGED_TAGS)
  return ids
}

/** The ids of a stored `tag_ids` column, as they were written. */
export function readStoredTagIds(raw: unknown): string[] {
  if (raw === null || raw === undefined) return []
  const list = typeof raw === 'string' ? parseJson(raw) : raw
  validateTagIds(list)
  return list as string[]
}
