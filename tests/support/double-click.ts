import { setTimeout as pause } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'

/** Sends the second click of a double click at the pointer's position, after the first has taken effect. */
export const secondClick = (page: Page): Promise<void> => press(page, 2)

/**
 * Clicks three times on one spot: as quickly as people double-click, and once more when the first click has taken
 * effect.
 */
export async function clickOnTheSpot(control: Locator, effect: () => Promise<unknown>): Promise<void> {
  const page = control.page()
  await control.click({ trial: true })
  await press(page, 1)
  await pause(80)
  await press(page, 2)
  await effect()
  await press(page, 3)
}

/** Presses and releases the button where the pointer is, as the browser's count of clicks has it. */
export async function press(page: Page, clickCount: number) {
  await page.mouse.down({ clickCount })
  await page.mouse.up({ clickCount })
}
