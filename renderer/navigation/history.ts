/** What the main window shows. */
export interface Route {
  mainView: 'vesk' | 'items' | 'calendar' | 'trash'
  /** On a vesk page, the vesk or group it shows. */
  selectedId: string | null
  /** Which list the items page shows. */
  itemKind: 'task' | 'note'
  /** The item whose detail is open, in the side pane or over the whole items page. */
  openItemId: string | null
  fullPage: boolean
  /** On a vesk page, the picture in its preview. */
  imageId: string | null
  /** On the calendar, the event to show. */
  calendarEntry: { calendarId: string; id: string } | null
}

export const INITIAL_ROUTE: Route = {
  mainView: 'vesk',
  selectedId: null,
  itemKind: 'task',
  openItemId: null,
  fullPage: false,
  imageId: null,
  calendarEntry: null,
}

/**
 * The screens' state for one visit, as JSON values. Mutated in place. The map's identity marks the visit: once it is
 * replaced by a copy, writes to the old one are ignored.
 */
export type VisitMemory = Map<string, unknown>

export interface Visit {
  id: string
  route: Route
  memory: VisitMemory
}

/** The window's visits (at least one) and the index of the current one. Immutable. */
export interface History {
  entries: readonly Visit[]
  index: number
}

export const createHistory = (): History => ({ entries: [visit(INITIAL_ROUTE, new Map())], index: 0 })

export const currentVisit = ({ entries, index }: History): Visit => entries[index]!

/** A key for the place that a route shows. Consecutive routes with the same key share one history entry. */
export function routeDestination(route: Route): string {
  const { mainView, selectedId, itemKind, openItemId, fullPage, imageId, calendarEntry } = route
  const place = {
    vesk: [selectedId, openItemId, imageId],
    items: [itemKind, openItemId, openItemId !== null && fullPage],
    calendar: calendarEntry && [calendarEntry.calendarId, calendarEntry.id],
    trash: null,
  }
  return JSON.stringify([mainView, place[mainView]])
}

/** Changes the route of the current visit, keeping its id and memory. */
export function replaceRoute(history: History, patch: Partial<Route>): History {
  const current = currentVisit(history)
  const patched = { ...current, route: { ...current.route, ...patch } }
  return { ...history, entries: history.entries.with(history.index, patched) }
}

/** Limits the memory used by a window that stays open for weeks. */
const MAX_VISITS = 100

/** Adds a visit with a copy of the current one's memory, and drops the forward entries. */
export function pushVisit(history: History, patch: Partial<Route>): History {
  const current = currentVisit(history)
  const route = { ...current.route, ...patch }
  if (routeDestination(current.route) === routeDestination(route)) return replaceRoute(history, patch)
  const behind = history.entries.slice(0, history.index + 1).slice(1 - MAX_VISITS)
  return { entries: [...behind, visit(route, copyOf(current))], index: behind.length }
}

/** The scroll positions of this many items are kept, for when they are opened again. */
const MAX_ITEMS = 50

/** A copy of a visit's memory, with the scroll positions of its item and of those that were open before it. */
function copyOf({ route, memory }: Visit): VisitMemory {
  const itemOf = (key: string) => /^scroll:detail(?:-body)?:(.+)$/.exec(key)?.[1]
  // Its item comes last, also if it was open before.
  const isLast = (key: string) => Number(itemOf(key) === route.openItemId)
  const entries = [...memory].sort(([a], [b]) => isLast(a) - isLast(b))
  const items = [...new Set(entries.flatMap(([key]) => itemOf(key) ?? []))]
  const forgotten = items.slice(0, -MAX_ITEMS)
  return structuredClone(new Map(entries.filter(([key]) => !forgotten.includes(itemOf(key)!))))
}

/** One step back or forward; the same history when there is none. */
export function moveVisit(history: History, direction: -1 | 1): History {
  const index = history.index + direction
  return index in history.entries ? { ...history, index } : history
}

/** Whether two visits show the same page and differ at most in the open item. */
export function samePageContext(a: Visit, b: Visit): boolean {
  const { mainView, selectedId, itemKind } = a.route
  const remembersAlike = (...keys: string[]) =>
    keys.every(key => JSON.stringify(a.memory.get(key)) === JSON.stringify(b.memory.get(key)))

  if (mainView !== b.route.mainView || mainView === 'calendar') return false
  if (mainView === 'vesk') return selectedId === b.route.selectedId && remembersAlike(`room:${selectedId}`)
  return itemKind === b.route.itemKind && remembersAlike(`${itemKind}View`, `savedView:${itemKind}`)
}

const visit = (route: Route, memory: VisitMemory): Visit => ({ id: crypto.randomUUID(), route, memory })
