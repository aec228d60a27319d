import { decodeBody } from '#shared/body/decode.ts'
import { docToPlainWithLinks } from '#shared/body/plain-text.ts'
import type { Item } from '#shared/records/item.ts'
import type { ItemChanges, ItemCursor, ItemScope, ListedItem } from '#shared/records/item-list.ts'
import { holdsWords, searchWords } from '#shared/search-words.ts'
import type { ItemCore } from './item-core.ts'
import { scopeCondition } from './item-scopes.ts'

/** What changed in a list since a window last read it; the whole list at the first read of each day. */
export async function listChanges(
  core: ItemCore,
  scope: ItemScope,
  since: ItemCursor | null,
): Promise<ItemChanges> {
  // Read before the rows: a write in between is then sent twice rather than never.
  const cursor = { midnight: core.midnight(), revision: await core.items.revision() }
  const stale = since?.midnight === cursor.midnight ? await core.items.changedSince(since.revision) : null
  if (stale?.length === 0) return { cursor, stale, rows: [] }

  const found = await core.items.listWhere(scopeCondition(scope, cursor.midnight), stale)
  const rows = found
    .map(({ item }) => ({ item: core.view(item) }))
    .filter(({ item }) => belongs(item, scope, cursor.midnight))
  const onCalendar = scope.of === 'days' || scope.of === 'search'
  return { cursor, stale, rows: onCalendar ? await withTimeboxes(core, rows) : rows }
}

/** A changed timebox counts as a change of its task, so the two are sent together. */
async function withTimeboxes(core: ItemCore, rows: ListedItem[]): Promise<ListedItem[]> {
  const timeboxes = await core.items.listTimeboxesOf(rows.map(({ item }) => item.id))
  const byItem = Map.groupBy(timeboxes, ({ itemId }) => itemId)
  return rows.map(row => (byItem.has(row.item.id) ? { ...row, timeboxes: byItem.get(row.item.id)! } : row))
}

/** The conditions of a scope that SQL can't check. */
function belongs(item: Item, scope: ItemScope, midnight: string): boolean {
  if (scope.of === 'current') return !item.done || (item.completedAt ?? '') >= midnight
  if (scope.of !== 'search') return true
  const text = `${item.title}\n${docToPlainWithLinks(decodeBody(item).doc)}`
  return holdsWords(text, searchWords(scope.query))
}
