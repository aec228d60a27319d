import type { Page } from 'playwright-core'

/** Sends the second click of a double click at the pointer's position, after the first has taken effect. */
export async function secondClick(page: Page): Promise<void> {
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
}
