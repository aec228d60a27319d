import type { Page } from 'playwright-core'

/**
 * Turns the wheel over each part that has nothing to scroll, and over the blank beside one that has. Lists the places
 * where nothing scrolls.
 */
export async function stuckParts(page: Page): Promise<string[]> {
  const parts = await page.evaluateHandle(() => {
    const found = new Map<Element, { x: number; y: number; outer: Element; top: number }>()
    for (let y = 20; y < innerHeight; y += 40) {
      let beside: Element | undefined
      for (let x = 20; x < innerWidth; x += 40) {
        const scrollers: Element[] = []
        const hit = document.elementFromPoint(x, y)
        let at = hit
        while (at) {
          if (/auto|scroll/.test(getComputedStyle(at).overflowY)) scrollers.push(at)
          // What lies over the page, as a menu does, doesn't scroll it.
          at = at.matches(':modal, :popover-open') ? null : at.parentElement
        }
        const [part] = scrollers
        const outer = scrollers.find(({ scrollHeight, clientHeight }) => scrollHeight > clientHeight)
        if (outer && part !== outer) found.set(part!, { x, y, outer, top: outer.scrollTop })
        if (!outer && beside && hit!.contains(beside) && !hit!.matches(':modal'))
          found.set(hit!, { x, y, outer: beside, top: beside.scrollTop })
        beside = outer ?? beside
      }
    }
    return [...found].map(([{ className }, place]) => ({ className, ...place }))
  })
  const places = await parts.evaluate(parts => parts.map(({ outer, ...place }) => place))
  const stuck: string[] = []
  for (const [at, { className, x, y, top }] of places.entries()) {
    await page.mouse.move(x, y)
    await page.mouse.wheel(0, top === 0 ? 50 : -50)
    const scrolled = await parts.evaluate(async (parts, at) => {
      const { outer, top } = parts[at]!
      const until = performance.now() + 1000
      while (outer.scrollTop === top && performance.now() < until) await new Promise(requestAnimationFrame)
      const scrolled = outer.scrollTop !== top
      outer.scrollTop = top
      return scrolled
    }, at)
    if (!scrolled) stuck.push(className)
  }
  return stuck
}
