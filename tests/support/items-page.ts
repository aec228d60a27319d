// Locators and actions for the tasks page.
import type { Locator, Page } from 'playwright-core'
import type { App } from './app.ts'

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
export const column = (page: Page, name: string) => page.getByRole('region', { name, exact: true })
export const tasks = (page: Page, name: string) => column(page, name).getByRole('listitem')
/** The visible text of each task row. */
export const rows = (page: Page, name: string) => tasks(page, name).allInnerTexts()
export const titles = (page: Page, name: string) => tasks(page, name).locator('.title').allInnerTexts()
export const stored = (page: Page) =>
  page.evaluate(async () =>
    (await orvanel.items.list()).map(({ title, dueDate, horizon }) => [title, dueDate, horizon]),
  )

/** Picks from the view menu: a button, or an entry of a list by its name. */
export async function choose(
  page: Page,
  ...picks: (string | [list: string, entry: string])[]
): Promise<void> {
  await button(page, '보기').click()
  for (const pick of picks) {
    if (typeof pick === 'string') await button(page, pick).click()
    else await page.getByRole('combobox', { name: pick[0], exact: true }).selectOption(pick[1])
  }
  await page.keyboard.press('Escape')
}

/** Drags a task over a column without dropping it. The mouse first moves a little, to start the drag. */
export async function hold(page: Page, by: Locator, over: string): Promise<void> {
  const from = (await by.boundingBox())!
  const target = (await column(page, over).boundingBox())!
  await page.mouse.move(from.x + 6, from.y + 6)
  await page.mouse.down()
  await page.mouse.move(from.x + 14, from.y + 14, { steps: 3 })
  await page.locator('.row.is-dragged').waitFor()
  await page.mouse.move(target.x + target.width / 2, Math.max(target.y, 100) + 200, { steps: 4 })
}

export async function carry(page: Page, by: Locator, to: string): Promise<void> {
  await hold(page, by, to)
  await page.mouse.up()
  await page.locator('.row.is-dragged').waitFor({ state: 'detached' })
}

/** Restarts the main window with fake timers. */
export async function windowAt(app: App, time: string): Promise<Page> {
  const page = await app.window()
  await button(page, '작업').waitFor()
  await page.clock.install()
  const loaded = page.waitForEvent('load')
  await app.run(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()
      .find(window => !window.webContents.getURL().includes('#'))
      ?.reload(),
  )
  await loaded
  await button(page, '작업').waitFor()
  await setTime(app, page, time)
  return page
}

/** Sets the clocks and advances the timers by a minute, so that the window notices. */
export async function setTime(app: App, page: Page, time: string): Promise<void> {
  await setClocks(app, page, time)
  await page.clock.runFor(60_000)
}

/** Sets the clocks of the main process and of the window; no timer runs, as in a device that sleeps. */
export async function setClocks(app: App, page: Page, time: string): Promise<void> {
  await app.run((_, time) => {
    const Real = (globalThis as { RealDate?: DateConstructor }).RealDate ?? Date
    const ahead = new Real(time).getTime() - Real.now()
    Object.assign(globalThis, {
      RealDate: Real,
      Date: class extends Real {
        constructor(...given: []) {
          super(...(given.length > 0 ? given : ([Real.now() + ahead] as unknown as [])))
        }
        static override now = () => Real.now() + ahead
      },
    })
  }, time)
  await page.clock.setSystemTime(new Date(time))
}
