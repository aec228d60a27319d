import { type RefObject, useLayoutEffect, useRef } from 'react'
import { useVisitScroll } from '../shell/navigation.ts'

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
  const left = useRef<number | null>(null)
  useLayoutEffect(() => {
    const scrolled = body.current
    if (!scrolled) return
    if (isPage) {
      left.current = scrolled.scrollTop
      scrolled.scrollTop = 0
    } else if (left.current !== null) {
      scrolled.scrollTop = left.current
      left.current = null
    }
  }, [isPage])
  useVisitScroll(body, `vesk:${workspaceId}`, ready && !isPage)
}
