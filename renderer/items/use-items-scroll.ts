import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react'
import { useNavigation, useVisitScroll } from '../navigation/navigation.ts'
import { byPart, type PartPlace } from '../navigation/scroll-by-part.ts'

/** The scroll positions by screen, kept while the window is open. */
export type ScrollMemory = Map<string, PartPlace>

interface ItemsScroll {
  body: RefObject<HTMLElement | null>
  /** The key of the displayed view. Each has its own scroll position. */
  screen: string
  scope: string
  memory: ScrollMemory | undefined
  loaded: boolean
  /** Whether the lists are up to date with the window's `itemRev`. */
  current: boolean
}

/**
 * Restores the scroll position of each screen: the last one, or that of the visit when going back. Returns the item
 * at the top of that position, which must be rendered at once.
 */
export function useItemsScroll({ body, screen, scope, memory, loaded, current }: ItemsScroll): string | null {
  const restored = useRef('')
  useLayoutEffect(() => {
    if (loaded && restored.current !== screen) {
      restored.current = screen
      if (body.current) byRow.restore(body.current, memory?.get(screen) ?? { top: 0, left: 0 })
    }
    const scrolled = body.current
    if (!memory || !scrolled) return
    const remember = () => {
      if (restored.current === screen) memory.set(screen, byRow.read(scrolled))
    }
    scrolled.addEventListener('scroll', remember, { passive: true })
    return () => scrolled.removeEventListener('scroll', remember)
  })
  const key = `items:${scope}:${screen}`
  useVisitScroll(body, key, current, byRow)

  const visit = useNavigation()?.visit
  return useMemo(() => {
    const place = visit?.memory.get(`scroll:${key}`) ?? memory?.get(screen)
    return (place as PartPlace | undefined)?.part ?? null
  }, [visit, memory, key, screen])
}

const byRow = byPart('data-item')
