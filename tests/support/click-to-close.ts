import type { Locator } from 'playwright-core'

/** Clicks a button that closes its window, which may be gone before Playwright has finished the click. */
export async function clickToClose(button: Locator): Promise<void> {
  const closed = button.page().waitForEvent('close')
  await button.click().catch(() => {})
  await closed
}
