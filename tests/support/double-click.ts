import { setTimeout as pause } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'

/** Sends the second click of a double click at the pointer's position, after the first has taken effect. */
export const secondClick = (page: Page): Promise<void> => press(page, 2)

/** Clicks three times at one position: a quick double click, and another click after the first one has taken effect. */
export async function clickOnTheSpot(control: Locator, effect: () => Promise<unknown>): Promise<void> {
  const page = control.page()
  await control.click({ trial: true })
  await press(page, 1)
  await pause(80)
  await press(page, 2)
  await effect()
  await press(page, 3)
}

/**
 * Presses and releases the mouse button at the pointer's position; `clickCount` is 2 for the second click of
 * a double click.
 */
export async function press(page: Page, clickCount: number) {
  await page.mouse.down({ clickCount })
  await page.mouse.up({ clickCount })
}
