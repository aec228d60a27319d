import type { Item } from '#shared/records/item.ts'
import type { CalendarTask, DayRange, ItemScope, ItemSummary, TaskSearch } from '#shared/records/item-list.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { byText } from '../view/order.ts'
import { KeptList } from './kept-list.ts'
import { KeptSearch } from './kept-search.ts'

/** Open items of both kinds, then those finished today. Cheap to call again. */
export const readItems = (): Promise<ItemSummary[]> => windowLists().readItems()

/** The same for one vesk, with their bodies. */
export const readVeskItems = (workspaceId: string): Promise<Item[]> =>
  windowLists().readVeskItems(workspaceId)

/** The tasks and timeboxes that the calendar shows for some days or for a search. */
export const readTaskLayer = (wanted: TaskLayerRequest): Promise<TaskLayer> =>
  windowLists().readTaskLayer(wanted)

/** With `unscheduled`, the open tasks that lack a date or a start time are included. */
export type TaskLayerRequest = (DayRange & { unscheduled?: boolean }) | TaskSearch

export interface TaskLayer {
  /** In creation order; those of a search in any order. */
  tasks: CalendarTask[]
  timeboxes: Timebox[]
  /** A search has found more than these. */
  more?: boolean
}

let lists: ItemLists | undefined
function windowLists(): ItemLists {
  lists ??= new ItemLists(orvanel.items)
  return lists
}

type ItemsApi = Pick<OrvanelApi['items'], 'listChanges' | 'searchTasks'>

/** Beyond this many, the list that was read longest ago is dropped. */
const MAX_LISTS = 40

/** The lists that one window keeps for all its screens. */
export class ItemLists {
  readonly #api: ItemsApi
  readonly #lists = new Map<string, KeptList<ItemScope>>()
  #search: { key: string; kept: KeptSearch } | null = null

  constructor(api: ItemsApi) {
    this.#api = api
  }

  readonly readItems = (): Promise<ItemSummary[]> => this.#list({ of: 'current' }).read()

  readonly readVeskItems = (workspaceId: string): Promise<Item[]> =>
    this.#list({ of: 'vesk', workspaceId }).read()

  async readTaskLayer(wanted: TaskLayerRequest): Promise<TaskLayer> {
    if ('query' in wanted) return this.#searchFor(wanted).read()
    const { first, end } = wanted
    const list = this.#list({ of: 'days', first, end })
    const [{ placed, timeboxes }, unscheduled] = await Promise.all([
      list.read().then(placed => ({ placed, timeboxes: list.timeboxes() })),
      wanted.unscheduled ? this.#list({ of: 'unscheduled' }).read() : [],
    ])
    return { tasks: unscheduled.length > 0 ? merged(unscheduled, placed) : placed, timeboxes }
  }

  /** Only the newest search is kept. */
  #searchFor(search: TaskSearch): KeptSearch {
    const key = JSON.stringify(search)
    if (this.#search?.key !== key) this.#search = { key, kept: new KeptSearch(this.#api, search) }
    return this.#search.kept
  }

  #list<Scope extends ItemScope>(scope: Scope): KeptList<Scope> {
    const key = JSON.stringify(scope)
    const kept = this.#lists.get(key) as KeptList<Scope> | undefined
    const list = kept ?? new KeptList(this.#api, scope)
    this.#lists.delete(key)
    this.#lists.set(key, list)
    if (this.#lists.size > MAX_LISTS) this.#lists.delete(this.#lists.keys().next().value!)
    return list
  }
}

function merged(a: CalendarTask[], b: CalendarTask[]): CalendarTask[] {
  const byId = new Map([...a, ...b].map(task => [task.id, task]))
  return [...byId.values()].sort(
    (one, other) => byText(one.createdAt, other.createdAt) || byText(one.id, other.id),
  )
}
