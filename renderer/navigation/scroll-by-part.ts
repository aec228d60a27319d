import type { ScrollKeeper, ScrollPlace } from './navigation.ts'

export interface PartPlace extends ScrollPlace {
  /** A visible part of the content, and the distance of its top from that of the scrolled element. */
  part?: string
  below?: number
}

/**
 * Stores the topmost visible part with the offset, since the heights above it may change. Each part has its id in
 * `attribute`. The part found by `preferred` is stored instead while it is visible.
 */
export const byPart = (attribute: string, preferred: () => Element | null = () => null): ScrollKeeper => ({
  read(scrolled): PartPlace {
    const { scrollTop: top, scrollLeft: left } = scrolled
    const edges = scrolled.getBoundingClientRect()
    const isAbove = (part: Element) => part.getBoundingClientRect().bottom <= edges.top
    const chosen = preferred()
    const isChosenVisible =
      scrolled.contains(chosen) && !isAbove(chosen!) && chosen!.getBoundingClientRect().top < edges.bottom
    if (top === 0 && !isChosenVisible) return { top, left }

    const parts = scrolled.querySelectorAll(`[${attribute}]`)
    const part = isChosenVisible
      ? chosen
      : [...parts].find(part => !isAbove(part) && !part.querySelector(`[${attribute}]`))
    if (!part) return { top, left }
    const below = part.getBoundingClientRect().top - edges.top
    return { top, left, part: part.getAttribute(attribute)!, below }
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
