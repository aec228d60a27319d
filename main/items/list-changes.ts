import { decide } from '#shared/body/decode.ts'
import { plainLines } from '#shared/body/plain-text.ts'
import type { Item } from '#shared/records/item.ts'
import {
  CALENDAR_FIELDS,
  type CalendarTask,
  type ItemChanges,
  type ItemCursor,
  type ItemScope,
  type ListedAs,
  ROW_LINES,
} from '#shared/records/item-list.ts'
import type { ItemCore } from './item-core.ts'
import { scopeCondition } from './item-scopes.ts'

/** What changed in a list since a window last read it; the whole list at the first read of each day. */
export async function listChanges<Scope extends ItemScope>(
  core: ItemCore,
  scope: Scope,
  since: ItemCursor | null,
): Promise<ItemChanges<ListedAs[Scope['of']]>> {
  // Read before the rows: a write in between is then sent twice rather than never.
  const cursor = { midnight: core.midnight(), revision: await core.items.revision() }
  const stale = since?.midnight === cursor.midnight ? await core.items.changedSince(since.revision) : null
  if (stale?.length === 0) return { cursor, stale, rows: [] }

  const found = await core.items.listWhere(scopeCondition(scope, cursor.midnight), stale)
  const items = found.map(item => core.view(item)).filter(item => belongs(item, scope, cursor.midnight))
  // A changed timebox counts as a change of its task, so the two are sent together.
  const planned = scope.of === 'days' ? await core.items.listTimeboxesOf(items.map(({ id }) => id)) : []
  const byItem = Map.groupBy(planned, ({ itemId }) => itemId)
  const of: Scope['of'] = scope.of
  const rows = items.map(item => {
    const timeboxes = byItem.get(item.id)
    return { item: summaries[of](item), ...(timeboxes && { timeboxes }) }
  })
  return { cursor, stale, rows }
}

/** The conditions of a scope that SQL can't check. */
const belongs = (item: Item, { of }: ItemScope, midnight: string): boolean =>
  of === 'unscheduled' || of === 'days' || !item.done || (item.completedAt ?? '') >= midnight

const summaries: { [Of in keyof ListedAs]: (item: Item) => ListedAs[Of] } = {
  vesk: item => item,
  current(item) {
    const { body, bodyDoc, ...summary } = item
    return { ...summary, firstLines: firstLines(item) }
  },
  unscheduled: calendarTask,
  days: calendarTask,
}

export function calendarTask(task: Item): CalendarTask {
  const fields = Object.fromEntries(CALENDAR_FIELDS.map(name => [name, task[name]]))
  return { ...(fields as Pick<Item, (typeof CALENDAR_FIELDS)[number]>), firstLines: firstLines(task) }
}

const firstLines = ({ kind, title, body, bodyDoc }: Item): string[] =>
  kind === 'task' && title ? [] : plainLines(decide(body, bodyDoc).doc).slice(0, ROW_LINES)
