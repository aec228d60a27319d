import { SIDEBAR_BUTTON_ID, SIDEBAR_ID } from '../navigation/sidebar-ids.ts'
import { isFolding, type WindowState, type WindowStore } from './window-state.ts'

/** Up to this width, the window shows either the page or the open item. */
export const COMPACT_PX = 700

/** The field that says whether the sidebar is open now. Each of the three situations has its own. */
const openField = (state: WindowState) => {
  if (isFolding(state)) return 'sessionNavigationOpen'
  return state.compact ? 'navigationOpen' : 'desktopNavigationOpen'
}

export const sidebarShown = (state: WindowState): boolean => state[openField(state)]

/** Shows or hides the sidebar. If it has the focus when it is hidden, its button gets it. */
export function toggleSidebar({ get, set }: WindowStore): void {
  const state = get()
  if (sidebarShown(state)) leaveSidebar()
  set({ [openField(state)]: !sidebarShown(state) })
}

/** Shows the sidebar and opens its field for a new vesk. */
export function openNewVesk({ get, set }: WindowStore): void {
  const state = get()
  set({ [openField(state)]: true, newVeskRequests: state.newVeskRequests + 1 })
}

export function leaveSidebar(): void {
  if (!document.getElementById(SIDEBAR_ID)?.contains(document.activeElement)) return
  document.getElementById(SIDEBAR_BUTTON_ID)?.focus()
}
