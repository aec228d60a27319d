import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'

const TYPED = '보고서 내일 오후 3시 draft by friday '

/** Each key counts with its fastest round, which is the least disturbed. */
const ROUNDS = 4

/** Between two keys of a fast typist: a few frames, and whatever the page has put off until after them. */
const BETWEEN_MS = 80

/**
 * How long the page works for one key: its handlers, the layout and painting of the frame, and all that follows until
 * the next key. One in twenty takes longer. The wait for the screen's next frame is left out, since it is up to 16 ms
 * for any page; so is what the browser's other threads do to bring the painted frame to the screen.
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

/** One in twenty is slower. */
export const worst = (times: number[]): number =>
  times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)]!
