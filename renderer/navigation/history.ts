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
 * What the screens remember of one visit, as values that JSON could hold. Written in place: the object itself
 * marks the visit, so a copy of it makes writes of whoever holds the old one stale.
 */
export type VisitMemory = Map<string, unknown>

export interface Visit {
  id: string
  route: Route
  memory: VisitMemory
}

/** The visits of this window, never none, and the place of the current one. Replaced as a whole, never edited. */
export interface History {
  entries: readonly Visit[]
  index: number
}

export const createHistory = (): History => ({ entries: [visit(INITIAL_ROUTE, new Map())], index: 0 })

export const currentVisit = ({ entries, index }: History): Visit => entries[index]!

/** The place that a route shows, as a text: routes with the same one are one stop on the way back. */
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

/** Changes what the current visit shows; it stays the same visit with the same memory. */
export function replaceRoute(history: History, patch: Partial<Route>): History {
  const current = currentVisit(history)
  const patched = { ...current, route: { ...current.route, ...patch } }
  return { ...history, entries: history.entries.with(history.index, patched) }
}

/** Goes on to another place, which begins with all that was remembered at this one; the way forward ends here. */
export function pushVisit(history: History, patch: Partial<Route>): History {
  const { route: from, memory } = currentVisit(history)
  const route = { ...from, ...patch }
  if (routeDestination(from) === routeDestination(route)) return replaceRoute(history, patch)
  const behind = history.entries.slice(0, history.index + 1)
  return { entries: [...behind, visit(route, structuredClone(memory))], index: behind.length }
}

/** One step back or forward; the same history when there is none. */
export function moveVisit(history: History, direction: -1 | 1): History {
  const index = history.index + direction
  return index in history.entries ? { ...history, index } : history
}

/** Whether a step between two visits leaves the page as it is, so that only the item beside it changes. */
export function samePageContext(a: Visit, b: Visit): boolean {
  const { mainView, selectedId, itemKind } = a.route
  const remembersAlike = (...keys: string[]) =>
    keys.every(key => JSON.stringify(a.memory.get(key)) === JSON.stringify(b.memory.get(key)))

  if (mainView !== b.route.mainView || mainView === 'calendar') return false
  if (mainView === 'vesk') return selectedId === b.route.selectedId && remembersAlike(`room:${selectedId}`)
  return itemKind === b.route.itemKind && remembersAlike(`${itemKind}View`, `savedView:${itemKind}`)
}

const visit = (route: Route, memory: VisitMemory): Visit => ({ id: crypto.randomUUID(), route, memory })
