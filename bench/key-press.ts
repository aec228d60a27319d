import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'

const TYPED = '보고서 내일 오후 3시 draft by friday '

/** For each key, the fastest round counts, which is the least disturbed one. */
const ROUNDS = 4

/** The time between two keys of a fast typist: a few frames, and any work that the page delays until after them. */
const BETWEEN_MS = 80

/**
 * How long the page works for one key: its handlers, the layout and painting of the frame, and all later work until
 * the next key. One key in twenty takes longer than the result. The wait for the screen's next frame isn't included,
 * since it is up to 16 ms for any page; nor is the work of the browser's other threads for showing the painted frame.
 */
export async function keyPress(page: Page): Promise<number> {
  const browser = await page.context().newCDPSession(page)
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' })
  const worked = async () => {
    const { metrics } = await browser.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
  }
  const times = Array.from(TYPED, () => Infinity)
  let before = await worked()
  for (let round = 0; round < ROUNDS; round++) {
    for (const [at, key] of [...TYPED].entries()) {
      await page.keyboard.type(key)
      await pause(BETWEEN_MS)
      const after = await worked()
      times[at] = Math.min(times[at]!, after - before)
      before = after
    }
  }
  await browser.detach()
  return worst(times)
}

/** The 95th percentile. */
export const worst = (times: number[]): number =>
  times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)]!
