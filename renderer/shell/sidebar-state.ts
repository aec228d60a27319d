import { SIDEBAR_BUTTON_ID, SIDEBAR_ID } from '../navigation/sidebar-ids.ts'
import { isFolding, type WindowState, type WindowStore } from './window-state.ts'

/** Up to this width the window shows one thing at a time. */
export const COMPACT_PX = 700

/** Which of the sidebar's three wills counts now. */
const inForce = (state: WindowState) => {
  if (isFolding(state)) return 'sessionNavigationOpen'
  return state.compact ? 'navigationOpen' : 'desktopNavigationOpen'
}

export const sidebarShown = (state: WindowState): boolean => state[inForce(state)]

/** Shows or hides the sidebar; a focus inside it goes to the button that brings it back. */
export function toggleSidebar({ get, set }: WindowStore): void {
  const state = get()
  if (sidebarShown(state)) leaveSidebar()
  set({ [inForce(state)]: !sidebarShown(state) })
}

/** Shows the sidebar with its field for a new vesk. */
export function openNewVesk({ get, set }: WindowStore): void {
  const state = get()
  set({ [inForce(state)]: true, newVeskRequests: state.newVeskRequests + 1 })
}

export function leaveSidebar(): void {
  if (!document.getElementById(SIDEBAR_ID)?.contains(document.activeElement)) return
  document.getElementById(SIDEBAR_BUTTON_ID)?.focus()
}
