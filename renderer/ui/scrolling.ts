/** The elements that scroll an element, the innermost first. It may be one itself. */
export function scrollersAround(element: Element | null): Element[] {
  if (!element) return []
  const scrollers = scrollersAround(element.parentElement)
  return getComputedStyle(element).overflowY === 'auto' ? [element, ...scrollers] : scrollers
}

interface KeyPress {
  key: string
  shiftKey: boolean
  preventDefault(): void
}

/**
 * Scrolls the first of the `parts` that can, for when the focus isn't in them: the browser's own keys scroll only what is
 * around the focus. Returns whether the key is one that scrolls.
 */
export function scrollByKey(press: KeyPress, parts: Element[]): boolean {
  const space = press.shiftKey ? -1 : 1
  const keys = { PageDown: 1, PageUp: -1, End: 1e4, Home: -1e4, ArrowDown: 0.1, ArrowUp: -0.1, ' ': space }
  const pages = keys[press.key as keyof typeof keys]
  if (!pages) return false
  const moved = parts.some(part => {
    const { scrollTop, clientHeight } = part
    part.scrollBy({ top: pages * 0.9 * clientHeight, behavior: 'instant' })
    return part.scrollTop !== scrollTop
  })
  if (moved) press.preventDefault()
  return true
}
