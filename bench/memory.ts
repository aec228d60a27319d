import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { App } from '#local/desktop/launch.ts'
import { startApp } from '#tests/support/app.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { filledProfile } from './filled-profile.ts'
import type { BenchRow } from './row.ts'

/**
 * The app's memory while it shows a list of 10,000 tasks without doing anything, compared with an app with
 * one empty window.
 */
export async function benchMemory(): Promise<BenchRow[]> {
  const [list, floor] = [await onList(), await onEmptyWindow()]
  return [
    { name: 'the main process with 10,000 tasks', measured: list.main, floor: floor.main, unit: 'MB' },
    { name: 'the main window that lists them', measured: list.window, floor: floor.window, unit: 'MB' },
  ]
}

async function onList() {
  using folder = tempFolder()
  await filledProfile(folder.path, 10_000)
  await using app = await startApp({ userData: folder.path })
  const page = await app.window()
  await page.getByRole('button', { name: '작업', exact: true }).click()
  await page.locator('.items .row').first().waitFor()
  return await resident(app, page)
}

export async function onEmptyWindow() {
  await using app = await App.launch(join(import.meta.dirname, 'empty/main.ts'))
  return await resident(app, await app.window())
}

/**
 * The resident memory in megabytes. Chromium doesn't say which process renders which page: the main window's
 * is the largest.
 */
export async function resident(app: App, page: Page) {
  await pause(3000)
  await page.requestGC()
  const browser = await app.context.browser()!.newBrowserCDPSession()
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
  const pages = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id)
  return { main: largest([await app.run(() => process.pid)]), window: largest(pages) }
}

function largest(pids: number[]): number {
  const kilobytes = execFileSync('ps', ['-o', 'rss=', '-p', pids.join()], { encoding: 'utf8' })
  return Math.max(...kilobytes.split('\n').map(Number)) / 1024
}
