import type { ScrollKeeper, ScrollPlace } from './navigation.ts'

export interface PartPlace extends ScrollPlace {
  /** A visible part of the content, and the distance of its top from that of the scrolled element. */
  part?: string
  below?: number
}

/**
 * Stores the topmost visible part with the offset, since the heights above it may change. Each part has its id in
 * `attribute`. The part found by `preferred` is stored instead while it is visible. The parts may be in an element, found
 * by the selector `inner`, that scrolls by itself in some layouts.
 */
export const byPart = (
  attribute: string,
  preferred: () => Element | null = () => null,
  inner = ':scope',
): ScrollKeeper => ({
  read(scrolled): PartPlace {
    const { scrollTop: top, scrollLeft: left } = scrolled
    const own = scrolled.querySelector(inner)
    const view = own?.scrollTop ? own : scrolled
    const edges = view.getBoundingClientRect()
    const chosen = preferred()
    const isChosenVisible =
      view.contains(chosen) &&
      chosen!.getBoundingClientRect().bottom > edges.top &&
      chosen!.getBoundingClientRect().top < edges.bottom
    if (view.scrollTop === 0 && !isChosenVisible) return { top, left }

    const part = isChosenVisible ? chosen : partAt(view.querySelectorAll(`[${attribute}]`), edges.top)
    if (!part) return { top, left }
    const below = part.getBoundingClientRect().top - scrolled.getBoundingClientRect().top
    return { top, left, part: part.getAttribute(attribute)!, below }
  },
  restore(scrolled, { top, left, part, below = 0 }: PartPlace) {
    const own = scrolled.querySelector(inner)
    // An offset past the range is from a layout in which the inner element didn't scroll.
    const isOwnNow =
      own !== null &&
      own.scrollHeight > own.clientHeight &&
      top > scrolled.scrollHeight - scrolled.clientHeight
    // The browser clamps the position to the scrollable range.
    scrolled.scrollTo({ top: isOwnNow ? 0 : top, left, behavior: 'instant' })
    const there = part && scrolled.querySelector(`[${attribute}="${CSS.escape(part)}"]`)
    if (!there) return
    for (const view of [own, scrolled]) {
      const off = there.getBoundingClientRect().top - scrolled.getBoundingClientRect().top - below
      if (Math.abs(off) >= 1) view?.scrollBy({ top: off, behavior: 'instant' })
    }
    if (isOwnNow) there.scrollIntoView({ block: 'nearest', behavior: 'instant' })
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
