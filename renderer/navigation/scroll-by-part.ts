import type { ScrollKeeper, ScrollPlace } from './navigation.ts'

export interface PartPlace extends ScrollPlace {
  /** A visible part of the content, and the distance of its top from that of the scrolled element. */
  part?: string
  below?: number
}

/**
 * Stores the topmost visible part with the offset, since the heights above it may change. Each part has its id in
 * `attribute`.
 */
export const byPart = (attribute: string): ScrollKeeper => ({
  read(scrolled): PartPlace {
    const { scrollTop: top, scrollLeft: left } = scrolled
    const edge = scrolled.getBoundingClientRect().top
    const part = top > 0 && partAt(scrolled.querySelectorAll(`[${attribute}]`), edge)
    if (!part) return { top, left }
    return { top, left, part: part.getAttribute(attribute)!, below: part.getBoundingClientRect().top - edge }
  },
  restore(scrolled, { top, left, part, below = 0 }: PartPlace) {
    // The browser clamps the position to the scrollable range.
    scrolled.scrollTo({ top, left, behavior: 'instant' })
    const there = part && scrolled.querySelector(`[${attribute}="${CSS.escape(part)}"]`)
    if (!there) return
    const off = there.getBoundingClientRect().top - scrolled.getBoundingClientRect().top - below
    if (Math.abs(off) >= 1) scrolled.scrollBy({ top: off, behavior: 'instant' })
  },
})

/** The part at the upper edge, or the one below it. A binary search, since it runs at each scroll event of a long list. */
function partAt(parts: NodeListOf<Element>, edge: number): Element | undefined {
  let first = 0
  let end = parts.length
  while (first < end) {
    const middle = (first + end) >> 1
    if (parts[middle]!.getBoundingClientRect().top <= edge) first = middle + 1
    else end = middle
  }
  const above = parts[first - 1]
  return above && above.getBoundingClientRect().bottom > edge ? above : parts[first]
}
