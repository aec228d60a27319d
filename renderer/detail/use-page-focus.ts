import { type RefObject, useEffect, useRef } from 'react'
import { SIDEBAR_BUTTON_ID, SIDEBAR_ID } from '../navigation/sidebar-ids.ts'

/** Keeps the focus in the item when it switches between the side pane and the full-page view. */
export function usePageFocus(
  fullPage: boolean,
  root: RefObject<HTMLElement | null>,
  pageButton: RefObject<HTMLButtonElement | null>,
): void {
  const was = useRef(fullPage)
  useEffect(() => {
    if (was.current === fullPage) return
    was.current = fullPage
    // The window is inert until the navigation is over.
    const frame = requestAnimationFrame(() => {
      const focused = document.activeElement
      if (root.current?.contains(focused) || focused?.closest(`#${SIDEBAR_ID}, #${SIDEBAR_BUTTON_ID}`)) return
      const target = fullPage ? root.current : pageButton.current
      target?.focus({ preventScroll: true })
    })
    return () => cancelAnimationFrame(frame)
  }, [fullPage, root, pageButton])
}
