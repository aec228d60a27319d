import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { App } from '#local/desktop/launch.ts'
import { startApp } from '#tests/support/app.ts'
import { button } from '#tests/support/items-page.ts'
import { livedInProfile } from '#tests/support/lived-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import type { BenchRow } from './row.ts'

const SAMPLE_MS = 30_000
const TEN_MINUTES = 600_000

/**
 * The processor time of the windows while a session runs that nobody touches, with a rhythm and a task that is timed.
 * The floor is a page of one line whose digits change each second. Both run at once, so that what else the machine does
 * slows both.
 */
export async function benchSession(): Promise<BenchRow[]> {
  using folder = tempFolder()
  await livedInProfile(folder.path, { vesks: 5, open: 500, finished: 100, sessions: 20 })
  await using app = await startApp({ userData: folder.path })
  const page = await app.window()
  await button(page, '베스크 1').click()
  await button(page, '시작').click()
  await page.getByLabel('시간을 기록할 작업').selectOption({ index: 1 })
  await page.locator('.sess .count').waitFor()
  await button(page, '리듬 · 뽀모도로 25/5').click()
  await page.locator('.sess .beats').waitFor()

  await using digits = await App.launch(join(import.meta.dirname, 'empty/main.ts'))
  await (await digits.window()).evaluate(() => {
    let seconds = 0
    setInterval(() => {
      document.querySelector('p')!.textContent = String(seconds++)
    }, 1000)
  })

  // The memory left over from starting would be collected during the sample.
  for (const { context } of [app, digits]) for (const window of context.pages()) await window.requestGC()
  await pause(5000)
  const [measured, floor] = await Promise.all([tenMinutes(app), tenMinutes(digits)])
  return [{ name: 'ten minutes of a session, by 30 s of it', measured, floor, unit: 's', budget: 3.5 }]
}

/** Seconds of processor time that the pages of an app would take in ten minutes. */
async function tenMinutes(app: App): Promise<number> {
  const browser = await app.context.browser()!.newBrowserCDPSession()
  const used = async () => {
    const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
    const pages = processInfo.filter(({ type }) => type === 'renderer')
    return pages.reduce((sum, { cpuTime }) => sum + cpuTime, 0)
  }
  const before = await used()
  await pause(SAMPLE_MS)
  return ((await used()) - before) * (TEN_MINUTES / SAMPLE_MS)
}
