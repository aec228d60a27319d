import type { TaskSearch, TaskSearchResult } from '#shared/records/item-list.ts'
import type { OrvanelApi } from '#window-api/api.ts'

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

/** A changed task that matches is shown even if it is after those sent so far, so that editing one never hides it. */
function updated(last: TaskSearchResult, news: TaskSearchResult, stale: Set<string>): TaskSearchResult {
  return {
    ...news,
    tasks: [...last.tasks.filter(({ id }) => !stale.has(id)), ...news.tasks],
    timeboxes: [...last.timeboxes.filter(({ itemId }) => !stale.has(itemId)), ...news.timeboxes],
    more: last.more,
  }
}
