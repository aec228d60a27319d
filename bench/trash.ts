import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { startApp } from '#tests/support/app.ts'
import { type Amounts, livedInProfile } from '#tests/support/lived-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import type { BenchRow } from './row.ts'

const BINNED = 200

/**
 * A trash of 200 tasks and notes after three years of use. The floor is the same trash in a profile without
 * other data.
 */
export async function benchTrash(): Promise<BenchRow[]> {
  const floor = await measure({ open: BINNED, finished: 1, sessions: 1 })
  const measured = await measure({})
  const row = (name: string, figure: keyof typeof floor) => ({
    ...{ name, measured: measured[figure], floor: floor[figure], budget: 2 },
  })
  return [
    row('opening a trash of 200 after three years', 'opening'),
    row('restoring one of them', 'restoring'),
    row('emptying it', 'emptying'),
  ]
}

async function measure(amounts: Amounts) {
  using userData = tempFolder()
  await livedInProfile(userData.path, amounts)
  await using app = await startApp({ userData: userData.path })
  const page = await app.window()
  await page.evaluate(async count => {
    for (const { id } of (await orvanel.items.list()).slice(0, count)) await orvanel.items.remove(id)
  }, BINNED)

  const [opening, restoring]: [number[], number[]] = [[], []]
  for (let round = 0; round < 5; round++) {
    await page.getByRole('button', { name: '베스크', exact: true }).click()
    await page.locator('.trash').waitFor({ state: 'detached' })
    opening.push(await untilListChanges(page, '휴지통'))
    restoring.push(await untilListChanges(page, '복구'))
  }
  await page.getByRole('button', { name: '휴지통 비우기' }).click()
  // Any sooner, the second press would be a slip, and not confirm.
  await pause(600)
  const emptying = await untilListChanges(page, '정말 휴지통 비우기', true)
  return { opening: Math.min(...opening), restoring: Math.min(...restoring), emptying }
}

/** The time from the click on a button to the first frame with a different first row, or with none. */
const untilListChanges = (page: Page, name: string, toNone = false) =>
  page
    .getByRole('button', { name, exact: true })
    .and(page.locator(':enabled'))
    .first()
    .evaluate(async (button: HTMLElement, toNone) => {
      const firstRow = () => document.querySelector('.bin li')
      const [before, began] = [firstRow(), performance.now()]
      button.click()
      while (toNone ? firstRow() : firstRow() === before) await new Promise(requestAnimationFrame)
      return performance.now() - began
    }, toNone)
