import type { CalendarTask, TaskSearch, TaskSearchResult } from '#shared/records/item-list.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { byText } from '../view/order.ts'

type ItemsApi = Pick<OrvanelApi['items'], 'searchTasks'>

/** The results of a calendar search, kept so that each read fetches only what changed since the last one. */
export class KeptSearch {
  readonly #api: ItemsApi
  readonly #search: TaskSearch
  #found: TaskSearchResult | null = null

  constructor(api: ItemsApi, search: TaskSearch) {
    this.#api = api
    this.#search = search
  }

  async read(): Promise<TaskSearchResult> {
    const last = this.#found
    const news = await this.#api.searchTasks(this.#search, last?.revision ?? null)
    this.#found = last && news.stale ? updated(last, news, new Set(news.stale)) : news
    if (this.#found.more && this.#found.tasks.length === 0) {
      // All that were shown are gone, and the next ones were never sent.
      this.#found = null
      return this.read()
    }
    return this.#found
  }
}

/** While there are more results than were sent, what is now after the last one waits for the next page. */
function updated(last: TaskSearchResult, news: TaskSearchResult, stale: Set<string>): TaskSearchResult {
  const timeboxes = [...last.timeboxes.filter(({ itemId }) => !stale.has(itemId)), ...news.timeboxes]
  timeboxes.sort((a, b) => byText(a.start, b.start) || byText(a.id, b.id))
  const end = last.more ? placeIn(last.timeboxes)(last.tasks.at(-1)!) : AFTER_ALL
  const place = placeIn(timeboxes)
  const tasks = [...last.tasks.filter(({ id }) => !stale.has(id)), ...news.tasks]
    .filter(task => place(task) <= end)
    .sort((a, b) => byText(place(a), place(b)))
  return { ...news, tasks, timeboxes, more: last.more }
}

const AFTER_ALL = '~'

/** A search sorts tasks by their date, or else their first timebox, and then by id. */
function placeIn(timeboxes: Timebox[]): (task: CalendarTask) => string {
  const starts = new Map(timeboxes.toReversed().map(({ itemId, start }) => [itemId, start]))
  return ({ id, dueDate }) => `${dueDate ?? starts.get(id)} ${id}`
}
