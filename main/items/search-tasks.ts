import { decide } from '#shared/body/decode.ts'
import { docToPlainWithLinks } from '#shared/body/plain-text.ts'
import type { CalendarTask, TaskSearch, TaskSearchResult } from '#shared/records/item-list.ts'
import { holdsWords, searchWords } from '#shared/search-words.ts'
import type { ItemCore } from './item-core.ts'
import { searchCondition } from './item-scopes.ts'
import { calendarTask } from './list-changes.ts'

/** The earliest come first, so a small page would leave out today's tasks after years of use. */
const PAGE = 1000
/** Read in parts, since a common word can be in thousands of tasks. */
const PART = 100

/**
 * The first pages of the tasks whose title or body has every word, the earliest first; with `since`, only those that
 * changed after that revision.
 */
export async function searchTasks(
  core: ItemCore,
  search: TaskSearch,
  since: number | null = null,
): Promise<TaskSearchResult> {
  // Read before the rows: a write in between is then sent twice rather than never.
  const revision = await core.items.revision()
  const stale = since === null ? null : await core.items.changedSince(since)
  const words = searchWords(search.query)
  const ids = await core.items.idsByTime(searchCondition(search), stale)
  const wanted = search.pages * PAGE
  const found: CalendarTask[] = []
  for (let at = 0; at < ids.length && found.length <= wanted; at += PART) {
    const some = ids.slice(at, at + PART)
    const byId = new Map((await core.items.getAll(some)).map(task => [task.id, task]))
    for (const task of some.flatMap(id => byId.get(id) ?? [])) {
      const text = docToPlainWithLinks(decide(task.body, task.bodyDoc).doc)
      if (holdsWords(`${task.title}\n${text}`, words)) found.push({ ...calendarTask(task), text })
    }
  }
  const more = found.length > wanted
  if (stale && more) return searchTasks(core, search)
  const tasks = found.slice(0, wanted)
  const timeboxes = await core.items.listTimeboxesOf(tasks.map(({ id }) => id))
  return { revision, stale, tasks, timeboxes, more }
}
