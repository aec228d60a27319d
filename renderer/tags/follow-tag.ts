import { type Tag, tagGroups } from '#shared/records/tag.ts'

/** The key for a tag filter after the tags have changed: the new one after a rename, undefined after a deletion. */
export function reconciledTagKey(
  key: string | undefined,
  before: readonly Tag[],
  after: readonly Tag[],
): string | undefined {
  if (!key) return undefined
  const groups = tagGroups(after)
  if (groups.some(group => group.key === key)) return key
  const ids = tagGroups(before).find(group => group.key === key)?.ids ?? []
  return groups.find(group => group.ids.some(id => ids.includes(id)))?.key
}
