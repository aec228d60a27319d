import { decodeBody } from '#shared/body/decode.ts'
import { docToPlainWithLinks } from '#shared/body/plain-text.ts'
import type { Item } from '#shared/records/item.ts'
import type { ItemChanges, ItemCursor, ItemScope } from '#shared/records/item-list.ts'
import { holdsWords, searchWords } from '#shared/search-words.ts'
import type { ItemCore } from './item-core.ts'
import { scopeCondition } from './item-scopes.ts'

/** What changed in a list since a window last read it; the whole list at the first read of each day. */
export async function listChanges(
  core: ItemCore,
  scope: ItemScope,
  since: ItemCursor | null,
): Promise<ItemChanges> {
  // Taken before the rows: a write that comes between is then sent twice rather than never.
  const cursor = { midnight: core.midnight(), revision: await core.items.revision() }
  const stale = since?.midnight === cursor.midnight ? await core.items.changedSince(since.revision) : null
  if (stale?.length === 0) return { cursor, stale, rows: [] }

  const found = await core.items.listWhere(scopeCondition(scope, cursor.midnight), stale)
  const rows = found
    .map(({ item, rowid }) => ({ item: core.view(item), rowid }))
    .filter(({ item }) => belongs(item, scope, cursor.midnight))
  return { cursor, stale, rows }
}

/** The part of a scope's rule that SQL can't check. */
function belongs(item: Item, scope: ItemScope, midnight: string): boolean {
  if (scope.of === 'current') return !item.done || (item.completedAt ?? '') >= midnight
  if (scope.of !== 'search') return true
  const text = `${item.title}\n${docToPlainWithLinks(decodeBody(item).doc)}`
  return holdsWords(text, searchWords(scope.query))
}
