import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { App } from '#local/desktop/launch.ts'
import { startApp } from '#tests/support/app.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { filledProfile } from './filled-profile.ts'
import { keyPress, worst } from './key-press.ts'
import type { BenchRow } from './row.ts'

/**
 * A list of 5,000 tasks in the real window, beside a sidebar with counts for 20 vesks and 50 tags: the
 * longest frame while it scrolls, and the work for a key press afterwards. The floors are a page with plain
 * lines and a plain text field.
 */
export async function benchTaskList(): Promise<BenchRow[]> {
  using folder = tempFolder()
  await filledProfile(folder.path, 5000, { vesks: 20, tags: 50 })
  await using app = await startApp({ userData: folder.path })
  const page = await app.window()
  await page.getByRole('button', { name: '작업', exact: true }).click()
  await page.locator('.items .row').first().waitFor()
  const scrolling = await scrollThrough(page, '.items-body')
  await page.getByRole('button', { name: '+ 작업 추가' }).click()
  const typing = await keyPress(page)
  await page.keyboard.press('Escape')

  const floor = await bareFloor()
  return [
    {
      name: 'a key press in a list of 5,000 tasks',
      measured: typing,
      floor: floor.typing,
      budget: 'frame',
    },
    {
      name: 'a frame while 5,000 tasks scroll',
      measured: scrolling,
      floor: floor.scrolling,
      budget: 'frame',
    },
  ]
}

export async function bareFloor() {
  await using app = await App.launch(join(import.meta.dirname, 'empty/main.ts'))
  const page = await app.window()
  await page.setContent(`<input autofocus><div style="height: 600px; overflow: auto">
    ${'<p style="height: 30px; margin: 0">Task</p>'.repeat(5000)}</div>`)
  await page.locator('input').focus()
  return { typing: await keyPress(page), scrolling: await scrollThrough(page, 'div') }
}

/** Scrolls to the end by 300 px a frame. A frame counts only once its rows are rendered, not just their placeholder. */
export async function scrollThrough(page: Page, selector: string): Promise<number> {
  const frames = await page.locator(selector).evaluate(async scrolled => {
    const frame = () => new Promise<number>(requestAnimationFrame)
    const isBlank = () => {
      const { x, width, bottom } = scrolled.getBoundingClientRect()
      return document.elementFromPoint(x + width / 2, bottom - 1)?.matches('.is-far')
    }
    const times: number[] = []
    let last = await frame()
    while (scrolled.scrollTop + scrolled.clientHeight < scrolled.scrollHeight - 1) {
      scrolled.scrollTop += 300
      let now = await frame()
      while (isBlank()) now = await frame()
      times.push(now - last)
      last = now
    }
    return times
  })
  return worst(frames)
}
