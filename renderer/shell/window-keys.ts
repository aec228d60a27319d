import { historyStep } from '../navigation/HistoryControls.tsx'
import { SIDEBAR_BUTTON_ID } from '../navigation/sidebar-ids.ts'
import { TYPING } from '../ui/keys.ts'
import { scrollByKey, scrollersAround } from '../ui/scrolling.ts'
import type { MainWindow } from './main-window.ts'
import { sidebarShown, toggleSidebar } from './sidebar-state.ts'
import { busy, isFolding } from './window-state.ts'

export const SIDEBAR_KEYS = {
  windows: { shown: 'Ctrl+\\', announced: 'Control+\\' },
  macos: { shown: '⌘\\', announced: 'Meta+\\' },
} as const

/** The board's dialog for an open item or picture, which leaves the shortcuts for back and forward enabled. */
export const BOARD_DETAIL = 'dialog.board-detail'

/** The main window's shortcuts. Ignores key presses that a control has handled, and those during IME composition. */
export function handleWindowKey(press: KeyboardEvent, { store, navigator }: MainWindow): void {
  if (press.defaultPrevented || press.isComposing) return
  scrollPage(press)
  if (press.repeat) return
  const state = store.get()
  if (!state.loaded || !state.dataReady) return

  if (togglesSidebar(press, orvanel.platform)) {
    if (state.leaving || state.starting || document.querySelector('dialog[open], [role=dialog]:popover-open'))
      return
    press.preventDefault()
    toggleSidebar(store)
    return
  }

  const step = historyStep(press, orvanel.platform)
  if (step) {
    const typing = press.target instanceof Element && press.target.closest(TYPING)
    if (busy(state) || typing || somethingLiesOver()) return
    press.preventDefault()
    navigator.moveHistory(step)
    return
  }

  if (press.key === 'Escape' && (state.compact || isFolding(state)) && sidebarShown(state)) {
    if (document.querySelector(':popover-open, dialog:modal')) return
    press.preventDefault()
    toggleSidebar(store)
    document.getElementById(SIDEBAR_BUTTON_ID)?.focus()
  }
}

/** Once a page was opened, the focus is still in the sidebar or on the page's heading, which don't scroll the page. */
function scrollPage(press: KeyboardEvent): void {
  const focused = document.activeElement
  if (!focused?.matches('.side-part *, .column h1') || focused.matches(TYPING) || somethingLiesOver()) return
  if (press.key === ' ' && focused.matches('button')) return
  // The arrows scroll the sidebar.
  if (press.key.startsWith('Arrow')) return
  // At its left edge, no card or panel scrolls by itself.
  const { left, top, height } = document.querySelector('.stage')!.getBoundingClientRect()
  const page = scrollersAround(document.elementFromPoint(left + 8, top + height / 2))
  const canScroll = page.some(part => part.scrollHeight > part.clientHeight)
  // At the page's end, the browser would scroll the sidebar.
  if (scrollByKey(press, page) && canScroll) press.preventDefault()
}

function togglesSidebar(press: KeyboardEvent, platform: 'windows' | 'macos'): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey } = press
  // On a Korean keyboard, the same key types the won sign.
  if ((key !== '\\' && key !== '₩') || altKey || shiftKey) return false
  return platform === 'macos' ? metaKey && !ctrlKey : ctrlKey && !metaKey
}

const somethingLiesOver = () =>
  document.querySelector(`dialog[open]:not(${BOARD_DETAIL}), :popover-open, [data-dragged], .is-dragged`) !==
  null
