import { useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Tag } from '#shared/records/tag.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { OrvanelApi, Unsubscribe } from '#window-api/api.ts'
import { NewestRead } from '../ui/reading.ts'
import { Store } from '../ui/store.ts'

export interface CatalogSnapshot {
  /** The task states of all vesks. Null until the first read, like `tags`. */
  states: TaskState[] | null
  tags: Tag[] | null
  error: string | null
  loading: boolean
}

export interface Catalog extends CatalogSnapshot {
  /** True if both lists are loaded and the last read didn't fail. Stays true while they are read again. */
  ready: boolean
  refresh(): Promise<void>
  /** Waits for a read in progress, then returns `ready`. Await it before a write that needs the lists. */
  settled(): Promise<boolean>
}

/** The task states and tags that every screen of the window shares, read again whenever either changes. */
export const useCatalog = (): Catalog => {
  const catalog = windowCatalog()
  return useSyncExternalStore(catalog.subscribe, catalog.getSnapshot)
}

/** Resolves after the read. If that fails, the snapshot has the error. */
export const refreshCatalog = (): Promise<void> => windowCatalog().refresh()

/** The tags for a write that depends on them. Waits for a read in progress, and throws if it failed. */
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
  readonly #store: Store<Catalog>
  readonly #reads = new NewestRead()
  #subscribers = 0
  #unfollow: Unsubscribe | null = null
  #reading: Promise<void> | null = null

  constructor(api: CatalogApi) {
    this.#api = api
    this.#store = new Store(this.#with({ states: null, tags: null, error: null, loading: true }))
  }

  readonly getSnapshot = (): Catalog => this.#store.get()

  /** The lists are kept up to date only while a screen shows them. */
  readonly subscribe = (listener: () => void): Unsubscribe => {
    const unsubscribe = this.#store.subscribe(listener)
    this.#subscribers++
    if (!this.#unfollow) {
      this.#unfollow = this.#api.data.onChanged(({ tables }) => {
        if (tables.includes('task_states') || tables.includes('tags')) this.refresh()
      })
      this.refresh()
    }
    return () => {
      unsubscribe()
      this.#subscribers--
      if (this.#subscribers > 0) return
      this.#unfollow?.()
      this.#unfollow = null
      this.#reads.cancel()
    }
  }

  readonly refresh = (): Promise<void> => {
    this.#reading = this.#read()
    return this.#reading
  }

  readonly settled = async (): Promise<boolean> => {
    await this.#reading
    return this.getSnapshot().ready
  }

  #read(): Promise<void> {
    this.#publish({ error: null, loading: true })
    return this.#reads.run(
      () => Promise.all([this.#api.taskStates.list(), this.#api.tags.list()]),
      ([states, tags]) => this.#publish({ states, tags, loading: false }),
      error => this.#publish({ error, loading: false }),
    )
  }

  #publish(change: Partial<CatalogSnapshot>): void {
    this.#store.set(this.#with({ ...this.getSnapshot(), ...change }))
  }

  readonly #with = (snapshot: CatalogSnapshot): Catalog => ({
    ...snapshot,
    ready: snapshot.states !== null && snapshot.tags !== null && snapshot.error === null,
    refresh: this.refresh,
    settled: this.settled,
  })
}
