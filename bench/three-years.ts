import type { Page } from 'playwright-core'
import { type App, startApp } from '#tests/support/app.ts'
import { button } from '#tests/support/items-page.ts'
import { livedInProfile } from '#tests/support/lived-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { onEmptyWindow, resident } from './memory.ts'
import type { BenchRow } from './row.ts'
import { countBytes, untilQuiet } from './traffic.ts'

const KB = 1000
const TICK = 1600 * KB

/**
 * Everyday actions on a profile with three years of data: how much is sent to the windows, and how long
 * checking off a task takes.
 */
export async function benchThreeYears(): Promise<BenchRow[]> {
  using folder = tempFolder()
  await livedInProfile(folder.path)
  const emptyApp = await onEmptyWindow()
  await using app = await startApp({ userData: folder.path })
  const page = await app.window()
  await page.locator('.card .check').first().waitFor()

  const rows: BenchRow[] = []
  async function bytesOf(name: string, maxBytes: number, action: () => Promise<unknown>) {
    rows.push({ name, maxBytes, ...(await countBytes(app, action)) })
  }
  const tick = () => page.evaluate(timeTick)

  await bytesOf('opening a board of 100 items', 500 * KB, async () => {
    await button(page, '베스크 1').click()
    await button(page, '작업 1').waitFor()
  })
  await bytesOf('ticking a task on it', TICK, tick)
  rows.push(await tickTime('from that tick to the screen', app, page))

  await bytesOf('starting a session', 500 * KB, async () => {
    await button(page, '시작').click()
    await page.getByRole('option', { name: '끝낸 작업 1', exact: true }).waitFor({ state: 'attached' })
  })
  await bytesOf('ticking during it', TICK, tick)
  await button(page, '타이머 플로팅').click()
  const timer = await app.window('floating')
  await timer.getByRole('heading', { name: '베스크 1' }).waitFor()
  await bytesOf('ticking with the floating timer open', TICK, tick)
  const { main } = await resident(app, page)
  rows.push({
    name: 'the main process after that',
    measured: main,
    floor: emptyApp.main,
    unit: 'MB',
    budget: 2.4,
  })

  await button(timer, '종료 기록…').press('Enter')
  await page.getByRole('textbox', { name: '세션 기록' }).press('Enter')
  await button(timer, '플로팅 닫기').press('Enter')

  await bytesOf('opening the list of 2,400 tasks', 3000 * KB, async () => {
    await button(page, '작업').click()
    await page.locator('.items .row').first().waitFor()
  })
  await bytesOf('ticking a task in the list of 2,400', TICK, tick)
  rows.push(await tickTime('from that tick to the screen', app, page))
  await bytesOf('the list regaining the focus', 50 * KB, () =>
    page.evaluate(() => dispatchEvent(new Event('focus'))),
  )

  await page.locator('.items .row .title').first().click()
  await page.locator('.body-text').click()
  await bytesOf('an autosave beside the list', 50 * KB, async () => {
    await page.keyboard.insertText('고친 글')
  })
  const saved = await page.evaluate(async () =>
    (await orvanel.items.list()).some(({ body }) => body?.includes('고친 글')),
  )
  if (!saved) throw new Error('The text was not saved: no autosave was measured.')

  await button(page, '캘린더').click()
  await bytesOf('listing the tasks to schedule', 1000 * KB, async () => {
    await button(page, '작업 배치').click()
    await page.locator('.cal-task').first().waitFor()
  })
  await button(page, '일정 검색').click()
  await bytesOf('searching for a word of every task', 2000 * KB, async () => {
    await page.getByRole('searchbox').fill('회의')
    await page.locator('.cal-hit').first().waitFor()
  })
  return rows
}

/** The fastest of five, which is the least disturbed one. The floor is the write alone. */
async function tickTime(name: string, app: App, page: Page): Promise<BenchRow> {
  const ticks: number[] = []
  const writes: number[] = []
  while (ticks.length < 5) {
    await untilQuiet(app)
    ticks.push(await page.evaluate(timeTick))
    await untilQuiet(app)
    writes.push(await page.evaluate(timeWrite, FINISHED_LONG_AGO))
  }
  return { name, measured: Math.min(...ticks), floor: Math.min(...writes), budget: { ms: 100 } }
}

const FINISHED_LONG_AGO = 'b0000000-0000-4000-8000-000000000002'

/** The time from a click on the first open task's checkbox to the end of the frame that no longer shows it as open. */
async function timeTick(): Promise<number> {
  const box = document.querySelector<HTMLElement>('.row .check[aria-checked=false]')!
  const started = performance.now()
  box.click()
  while (box.isConnected && box.ariaChecked === 'false') await new Promise(requestAnimationFrame)
  await new Promise(painted => setTimeout(painted))
  return performance.now() - started
}

async function timeWrite(id: string): Promise<number> {
  const started = performance.now()
  await orvanel.items.toggle(id)
  return performance.now() - started
}
