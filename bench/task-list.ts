import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { App } from '#local/desktop/launch.ts'
import { startApp } from '../tests/app.ts'
import { filledProfile } from './filled-profile.ts'
import { keyPress, worst } from './key-press.ts'
import type { BenchRow } from './row.ts'

/**
 * A list of 5,000 tasks in the real window, all of them scrolled past once: from a key press to the next paint, and
 * from one frame to the next while it scrolls. The floors are a bare field and a page of bare lines.
 */
export async function benchTaskList(): Promise<BenchRow[]> {
  const userData = await filledProfile(5000)
  try {
    await using app = await startApp({ userData })
    const page = await app.window()
    await page.getByRole('button', { name: '작업', exact: true }).click()
    await page.locator('.row').first().waitFor()
    const list = { typing: 0, scrolling: await scrollThrough(page, '.items-body') }
    await page.getByRole('button', { name: '+ 작업 추가' }).click()
    list.typing = await keyPress(page)
    await page.keyboard.press('Escape')

    const floor = await bareFloor()
    return [
      { name: 'a key press in a list of 5,000 tasks', milliseconds: list.typing, floor: floor.typing },
      { name: 'a frame while 5,000 tasks scroll', milliseconds: list.scrolling, floor: floor.scrolling },
    ]
  } finally {
    rmSync(userData, { recursive: true, force: true, maxRetries: 20 })
  }
}

export async function bareFloor() {
  await using app = await App.launch(join(import.meta.dirname, 'empty/main.ts'))
  const page = await app.window()
  await page.setContent(`<input autofocus><div style="height: 600px; overflow: auto">
    ${'<p style="height: 30px; margin: 0">Task</p>'.repeat(5000)}</div>`)
  await page.locator('input').focus()
  return { typing: await keyPress(page), scrolling: await scrollThrough(page, 'div') }
}

/** Scrolls to the end by a screen at a time, a step for each frame. */
export async function scrollThrough(page: Page, selector: string): Promise<number> {
  const frames = await page.locator(selector).evaluate(async scrolled => {
    const frame = () => new Promise<number>(requestAnimationFrame)
    const times: number[] = []
    let last = await frame()
    while (scrolled.scrollTop + scrolled.clientHeight < scrolled.scrollHeight - 1) {
      scrolled.scrollTop += 300
      const now = await frame()
      times.push(now - last)
      last = now
    }
    return times
  })
  return worst(frames)
}
