import type { ItemCursor, ItemScope, ListedAs, ListRow } from '#shared/records/item-list.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { keepSame } from '../ui/keep-same.ts'
import { byText } from '../view/order.ts'

type ItemsApi = Pick<OrvanelApi['items'], 'listChanges'>

/** A list of items that the window keeps, so that each read fetches only what changed since the last one. */
export class KeptList<Scope extends ItemScope> {
  readonly #api: ItemsApi
  readonly #scope: Scope
  readonly #reads = new SerialQueue()
  readonly #rows = new Map<string, ListRow<ListedAs[Scope['of']]>>()
  #cursor: ItemCursor | null = null
  #items: ListedAs[Scope['of']][] = []

  constructor(api: ItemsApi, scope: Scope) {
    this.#api = api
    this.#scope = scope
  }

  /** The list as it is stored now. Unchanged items are the same objects as before, and so is an unchanged list. */
  read(): Promise<ListedAs[Scope['of']][]> {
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

  /** Sorted by creation, but finished items come last, by time of completion, except in the calendar's lists. */
  #sorted(): ListedAs[Scope['of']][] {
    type Row = ListRow<ListedAs[Scope['of']]>
    const finished = ({ item }: Row) => ('completedAt' in item && item.done ? (item.completedAt ?? '') : '')
    const order = (a: Row, b: Row) =>
      byText(finished(a), finished(b)) ||
      byText(a.item.createdAt, b.item.createdAt) ||
      byText(a.item.id, b.item.id)
    return [...this.#rows.values()].sort(order).map(({ item }) => item)
  }
}
