import type { Item } from '#shared/records/item.ts'
import type { ItemCursor, ItemScope, ListedItem } from '#shared/records/item-list.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { keepSame } from '../ui/keep-same.ts'
import { byText } from '../view/order.ts'

type ItemsApi = Pick<OrvanelApi['items'], 'listChanges'>

/** A list of items that the window keeps, so that each read fetches only what changed since the last one. */
export class KeptList {
  readonly #api: ItemsApi
  readonly #scope: ItemScope
  readonly #reads = new SerialQueue()
  readonly #rows = new Map<string, ListedItem>()
  #cursor: ItemCursor | null = null
  #items: Item[] = []

  constructor(api: ItemsApi, scope: ItemScope) {
    this.#api = api
    this.#scope = scope
  }

  isOf(scope: ItemScope): boolean {
    return JSON.stringify(scope) === JSON.stringify(this.#scope)
  }

  /** The list as it is stored now. Unchanged items are the same objects as before, and so is an unchanged list. */
  read(): Promise<Item[]> {
    return this.#reads.run(async () => {
      const { cursor, stale, rows } = await this.#api.listChanges(this.#scope, this.#cursor)
      this.#cursor = cursor
      if (stale?.length === 0) return this.#items

      if (!stale) this.#rows.clear()
      for (const id of stale ?? []) this.#rows.delete(id)
      for (const row of rows) this.#rows.set(row.item.id, row)
      this.#items = keepSame(this.#items, this.#sorted())
      return this.#items
    })
  }

  /** The timeboxes of the items of the last read, by their start. */
  timeboxes(): Timebox[] {
    const all = [...this.#rows.values()].flatMap(({ timeboxes = [] }) => timeboxes)
    return all.sort((a, b) => byText(a.start, b.start) || byText(a.id, b.id))
  }

  /** Sorted by creation, but in a list of current items, finished ones come last, by time of completion. */
  #sorted(): Item[] {
    const finishedLast = this.#scope.of === 'current'
    const finished = ({ item }: ListedItem) => (finishedLast && item.done ? (item.completedAt ?? '') : '')
    const order = (a: ListedItem, b: ListedItem) =>
      byText(finished(a), finished(b)) ||
      byText(a.item.createdAt, b.item.createdAt) ||
      byText(a.item.id, b.item.id)
    return [...this.#rows.values()].sort(order).map(({ item }) => item)
  }
}
