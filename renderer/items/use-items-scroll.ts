import { type RefObject, useLayoutEffect, useMemo, useRef } from 'react'
import {
  type ScrollKeeper,
  type ScrollPlace,
  useNavigation,
  useVisitScroll,
} from '../navigation/navigation.ts'

/** Rows far from the viewport have estimated heights, so the topmost item is stored with the offset. */
export interface ListPlace extends ScrollPlace {
  /** The topmost visible item, and the distance of its top from the list's. */
  row?: string
  below?: number
}

/** The scroll positions by screen, kept while the window is open. */
export type ScrollMemory = Map<string, ListPlace>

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
    return (place as ListPlace | undefined)?.row ?? null
  }, [visit, memory, key, screen])
}

const byRow: ScrollKeeper = {
  read(scrolled): ListPlace {
    const { scrollTop: top, scrollLeft: left } = scrolled
    if (top === 0) return { top, left }
    const edge = scrolled.getBoundingClientRect().top
    for (const row of scrolled.querySelectorAll<HTMLElement>('[data-item]')) {
      const box = row.getBoundingClientRect()
      if (box.bottom > edge) return { top, left, row: row.dataset.item!, below: box.top - edge }
    }
    return { top, left }
  },
  restore(scrolled, { top, left, row, below = 0 }: ListPlace) {
    // The browser clamps the position to the scrollable range.
    scrolled.scrollTo({ top, left, behavior: 'instant' })
    const there = row && scrolled.querySelector(`[data-item="${CSS.escape(row)}"]`)
    if (!there) return
    const off = there.getBoundingClientRect().top - scrolled.getBoundingClientRect().top - below
    if (Math.abs(off) >= 1) scrolled.scrollBy({ top: off, behavior: 'instant' })
  },
}
