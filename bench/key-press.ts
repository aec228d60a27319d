import type { Page } from 'playwright-core'

type Times = Window & typeof globalThis & { times: number[] }

/** How long a key press takes to the end of the next frame; one in twenty takes longer. */
export async function keyPress(page: Page): Promise<number> {
  await page.evaluate(() => {
    const times: number[] = []
    ;(window as Times).times = times
    addEventListener(
      'keydown',
      press =>
        requestAnimationFrame(() => {
          const { port1, port2 } = new MessageChannel()
          port1.onmessage = () => times.push(performance.now() - press.timeStamp)
          port2.postMessage('')
        }),
      true,
    )
  })
  for (let press = 0; press < 60; press++) await page.keyboard.press('a', { delay: 20 })
  return worst(await page.evaluate(() => (window as Times).times))
}

/** One in twenty is slower. */
export const worst = (times: number[]): number =>
  times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)]!
