import { useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Tag } from '#shared/records/tag.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { OrvanelApi, Unsubscribe } from '#window-api/api.ts'
import { stripIpcError } from '../ui/ipc-error.ts'

export interface CatalogSnapshot {
  /** The task states of all vesks; null until they were read once, and so the tags. */
  states: TaskState[] | null
  tags: Tag[] | null
  error: string | null
  loading: boolean
}

export interface Catalog extends CatalogSnapshot {
  /** Both lists are there and the last read didn't fail. It stays true while they are read again. */
  ready: boolean
  refresh(): Promise<void>
  /** To be awaited before a write that needs the lists: it waits for a read under way; true when they are ready. */
  settled(): Promise<boolean>
}

/** The task states and tags that every screen of the window shares, read again whenever either changes. */
export const useCatalog = (): Catalog => {
  const catalog = windowCatalog()
  return useSyncExternalStore(catalog.subscribe, catalog.getSnapshot)
}

/** Ends with the read; a failure stands in the snapshot. */
export const refreshCatalog = (): Promise<void> => windowCatalog().refresh()

/** The tags for a write that goes by them: a read under way is waited for, and one that failed refuses the write. */
export async function settledTags(): Promise<Tag[]> {
  const catalog = windowCatalog()
  await catalog.settled()
  const { tags, error } = catalog.getSnapshot()
  if (error || !tags) throw new Error(error ?? t('catalog.loading'))
  return tags
}

let store: CatalogStore | undefined
const windowCatalog = () => {
  store ??= new CatalogStore(orvanel)
  return store
}

type CatalogApi = {
  taskStates: Pick<OrvanelApi['taskStates'], 'list'>
  tags: Pick<OrvanelApi['tags'], 'list'>
  data: OrvanelApi['data']
}

export class CatalogStore {
  readonly #api: CatalogApi
  readonly #listeners = new Set<() => void>()
  #snapshot: Catalog
  #unfollow: Unsubscribe | null = null
  #generation = 0
  #reading: Promise<void> | null = null

  constructor(api: CatalogApi) {
    this.#api = api
    this.#snapshot = this.#with({ states: null, tags: null, error: null, loading: true })
  }

  readonly getSnapshot = (): Catalog => this.#snapshot

  readonly subscribe = (listener: () => void): Unsubscribe => {
    this.#listeners.add(listener)
    if (!this.#unfollow) {
      this.#unfollow = this.#api.data.onChanged(({ tables }) => {
        if (tables.includes('task_states') || tables.includes('tags')) this.refresh()
      })
      this.refresh()
    }
    return () => {
      this.#listeners.delete(listener)
      if (this.#listeners.size > 0) return
      this.#unfollow?.()
      this.#unfollow = null
      this.#generation++
    }
  }

  readonly refresh = (): Promise<void> => {
    this.#reading = this.#read()
    return this.#reading
  }

  readonly settled = async (): Promise<boolean> => {
    let read: Promise<void> | null
    do {
      read = this.#reading
      await read
    } while (read !== this.#reading)
    return this.#snapshot.ready
  }

  /** Only the newest read has a say. */
  async #read(): Promise<void> {
    const generation = ++this.#generation
    this.#publish({ error: null, loading: true })
    const outcome: Partial<CatalogSnapshot> = await Promise.all([
      this.#api.taskStates.list(),
      this.#api.tags.list(),
    ]).then(
      ([states, tags]) => ({ states, tags }),
      failure => ({ error: stripIpcError(String(failure)) }),
    )
    if (generation === this.#generation) this.#publish({ ...outcome, loading: false })
  }

  #publish(change: Partial<CatalogSnapshot>): void {
    this.#snapshot = this.#with({ ...this.#snapshot, ...change })
    for (const listener of [...this.#listeners]) listener()
  }

  readonly #with = (snapshot: CatalogSnapshot): Catalog => ({
    ...snapshot,
    ready: snapshot.states !== null && snapshot.tags !== null && snapshot.error === null,
    refresh: this.refresh,
    settled: this.settled,
  })
}
