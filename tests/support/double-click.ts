import type { Page } from 'playwright-core'

/** The second click of a double click, where the pointer is. A hand is slow: the first one has long had its effect. */
export async function secondClick(page: Page): Promise<void> {
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
}
