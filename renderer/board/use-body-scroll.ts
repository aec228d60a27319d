import { type RefObject, useLayoutEffect, useRef } from 'react'
import { useVisitScroll } from '../navigation/navigation.ts'

/** The body of the vesk's page scrolls the board. An item shown as a page begins at its top, and leaves it as it was. */
export function useBodyScroll(
  root: RefObject<HTMLElement | null>,
  workspaceId: string,
  isPage: boolean,
  ready: boolean,
): void {
  const body = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    body.current = root.current?.closest<HTMLElement>('.vesk-body') ?? null
  })
  // Noted while it scrolls: once the cards are hidden, there is nothing left to be scrolled.
  const offset = useRef(0)
  useLayoutEffect(() => {
    const scrolled = body.current
    if (!scrolled) return
    if (isPage) {
      scrolled.scrollTop = 0
      return
    }
    // An offset of 0 is where the board stands anyway, and setting it would have the page laid out.
    if (offset.current > 0) scrolled.scrollTop = offset.current
    const note = () => {
      offset.current = scrolled.scrollTop
    }
    scrolled.addEventListener('scroll', note, { passive: true })
    return () => scrolled.removeEventListener('scroll', note)
  }, [isPage])
  useVisitScroll(body, `vesk:${workspaceId}`, ready && !isPage)
}
