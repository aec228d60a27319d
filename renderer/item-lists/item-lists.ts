import type { Item } from '#shared/records/item.ts'
import type { CalendarScope, DayRange, ItemScope } from '#shared/records/item-list.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { byText } from '../view/order.ts'
import { KeptList } from './kept-list.ts'

/** Open items of both kinds, then those finished today: of all vesks, or of one. Cheap to call again. */
export const readItems = (workspaceId?: string): Promise<Item[]> => windowLists().readItems(workspaceId)

/** The tasks and timeboxes that the calendar shows for some days or for a query. Cheap to call again. */
export const readTaskLayer = (wanted: TaskLayerRequest): Promise<TaskLayer> =>
  windowLists().readTaskLayer(wanted)

/** With `unscheduled`, the open tasks that lack a date or a start time are included. */
export type TaskLayerRequest = (DayRange & { unscheduled?: boolean }) | { query: string }

export interface TaskLayer {
  /** In creation order. */
  tasks: Item[]
  timeboxes: Timebox[]
}

let lists: ItemLists | undefined
function windowLists(): ItemLists {
  lists ??= new ItemLists(orvanel.items)
  return lists
}

type ItemsApi = Pick<OrvanelApi['items'], 'listChanges'>

/** Beyond this many, the list that was read longest ago is dropped. */
const MAX_LISTS = 40

/** The lists that one window keeps for all its screens. */
export class ItemLists {
  readonly #api: ItemsApi
  readonly #lists = new Map<string, KeptList>()

  constructor(api: ItemsApi) {
    this.#api = api
  }

  readonly readItems = (workspaceId?: string): Promise<Item[]> =>
    this.#list(workspaceId === undefined ? { of: 'current' } : { of: 'current', workspaceId }).read()

  async readTaskLayer(wanted: TaskLayerRequest): Promise<TaskLayer> {
    if ('query' in wanted && !wanted.query.trim()) return { tasks: [], timeboxes: [] }
    const scope: CalendarScope =
      'query' in wanted
        ? { of: 'search', query: wanted.query }
        : { of: 'days', first: wanted.first, end: wanted.end }
    const list = this.#list(scope)
    const [{ placed, timeboxes }, unscheduled] = await Promise.all([
      list.read().then(placed => ({ placed, timeboxes: list.timeboxes() })),
      'unscheduled' in wanted && wanted.unscheduled ? this.#list({ of: 'unscheduled' }).read() : [],
    ])
    return { tasks: unscheduled.length > 0 ? merged(unscheduled, placed) : placed, timeboxes }
  }

  #list(scope: ItemScope): KeptList {
    // A search can be large and is seldom repeated, so each one replaces the last.
    const key = scope.of === 'search' ? scope.of : JSON.stringify(scope)
    const kept = this.#lists.get(key)
    const list = kept?.isOf(scope) ? kept : new KeptList(this.#api, scope)
    this.#lists.delete(key)
    this.#lists.set(key, list)
    if (this.#lists.size > MAX_LISTS) this.#lists.delete(this.#lists.keys().next().value!)
    return list
  }
}

function merged(a: Item[], b: Item[]): Item[] {
  const byId = new Map([...a, ...b].map(item => [item.id, item]))
  return [...byId.values()].sort((one, other) => byText(one.createdAt, other.createdAt))
}
