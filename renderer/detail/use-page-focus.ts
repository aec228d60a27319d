import { type RefObject, useEffect, useRef } from 'react'
import { SIDEBAR_BUTTON_ID, SIDEBAR_ID } from '../navigation/sidebar-ids.ts'
import { TYPING } from '../ui/keys.ts'

/** What has the focus after Escape, and the buttons in the item's head. They give the focus back to the text. */
const HEAD = '.item-detail, .body-foot, .item-detail > header *'

/** Keeps the focus in the item when it switches between the side pane and the full-page view. */
export function usePageFocus(
  fullPage: boolean,
  root: RefObject<HTMLElement | null>,
  pageButton: RefObject<HTMLButtonElement | null>,
): void {
  /** The text field that was last in use. */
  const field = useRef<HTMLElement | null>(null)
  useEffect(() => {
    const note = ({ target }: FocusEvent) => {
      if (!(target instanceof HTMLElement) || !root.current?.contains(target) || target.matches(HEAD)) return
      field.current = target.closest<HTMLElement>(TYPING)
    }
    document.addEventListener('focusin', note)
    return () => document.removeEventListener('focusin', note)
  }, [root])

  const was = useRef(fullPage)
  useEffect(() => {
    if (was.current === fullPage) return
    was.current = fullPage
    // The window is inert until the navigation is over.
    const frame = requestAnimationFrame(() => {
      const focused = document.activeElement
      if (focused?.closest(`#${SIDEBAR_ID}, #${SIDEBAR_BUTTON_ID}`)) return
      const isInside = root.current?.contains(focused)
      if (isInside && !(field.current && focused?.matches(HEAD))) return
      // A field of the page that is shown again, for which the full-page view was left.
      if (!fullPage && !isInside && focused?.closest(TYPING)) return
      const target = field.current ?? (fullPage ? root.current : pageButton.current)
      target?.focus({ preventScroll: true })
    })
    return () => cancelAnimationFrame(frame)
  }, [fullPage, root, pageButton])
}
