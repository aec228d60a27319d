import { type RefObject, useLayoutEffect, useRef } from 'react'
import { useVisitScroll } from '../navigation/navigation.ts'
import type { ScrollMemory } from './ItemsPage.tsx'

interface ItemsScroll {
  body: RefObject<HTMLElement | null>
  /** Names what is shown: each screen has a position of its own. */
  screen: string
  scope: string
  memory: ScrollMemory | undefined
  loaded: boolean
  /** The lists belong to the window's present revision. */
  current: boolean
}

/** Keeps the place of each screen: for as long as the window lives, and within the visit that one goes back to. */
export function useItemsScroll({ body, screen, scope, memory, loaded, current }: ItemsScroll): void {
  const restored = useRef('')
  useLayoutEffect(() => {
    if (loaded && restored.current !== screen) {
      restored.current = screen
      const { top, left } = memory?.get(screen) ?? { top: 0, left: 0 }
      // The browser keeps a position within what there is to scroll.
      body.current?.scrollTo({ top, left, behavior: 'instant' })
    }
    const scrolled = body.current
    if (!memory || !scrolled) return
    const remember = () => {
      if (restored.current === screen)
        memory.set(screen, { top: scrolled.scrollTop, left: scrolled.scrollLeft })
    }
    scrolled.addEventListener('scroll', remember, { passive: true })
    return () => scrolled.removeEventListener('scroll', remember)
  })
  useVisitScroll(body, `items:${scope}:${screen}`, current)
}
