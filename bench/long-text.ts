import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { App } from '#local/desktop/launch.ts'
import { startSignedIn } from '#tests/support/signed-in.ts'
import { tempFolder } from '#tests/support/temp-folder.ts'
import { keyPress } from './key-press.ts'
import type { BenchRow } from './row.ts'

const LINE = '겨울을 난 화분 이야기에서 사람 이야기로 넘어간다. '.repeat(3).trim()
const LINES = Math.ceil(200_000 / new TextEncoder().encode(`${LINE}\n`).length)

/**
 * Typing in a note of 200 KB, and the pause afterwards, in which the note is saved and a key press has to
 * wait. The floor is a plain editable page with the same text.
 */
export async function benchLongText(): Promise<BenchRow[]> {
  const [note, bare] = [await inNote(), await inBarePage()]
  return [
    { name: 'a key press in a note of 200 KB', measured: note.typing, floor: bare.typing, budget: 'frame' },
    { name: 'the longest frame while it is saved', measured: note.pausing, floor: bare.pausing },
  ]
}

async function inNote() {
  using folder = tempFolder()
  await using app = await startSignedIn({ userData: folder.path })
  const page = await app.window()
  await page.evaluate(
    body => orvanel.items.create({ title: '긴 글', kind: 'note', body }),
    Array(LINES).fill(LINE).join('\n'),
  )
  await page.getByRole('button', { name: '노트', exact: true }).click()
  await page.getByRole('button', { name: '긴 글', exact: true }).click()
  await page.getByRole('textbox', { name: '본문' }).locator('p').nth(3).click()
  return await write(page)
}

async function inBarePage() {
  await using app = await App.launch(join(import.meta.dirname, 'empty/main.ts'))
  const page = await app.window()
  await page.setContent(`<div contenteditable>${`<p>${LINE}</p>`.repeat(LINES)}</div>`)
  await page.locator('p').nth(3).click()
  return await write(page)
}

async function write(page: Page) {
  const typing = await keyPress(page)
  // The fastest is the least disturbed one.
  let pausing = Infinity
  for (let pause = 0; pause < 5; pause++) {
    await page.keyboard.press('a')
    pausing = Math.min(pausing, await page.evaluate(longestFrame, 1500))
  }
  return { typing, pausing }
}

async function longestFrame(duration: number): Promise<number> {
  const frame = () => new Promise<number>(requestAnimationFrame)
  const times = [await frame()]
  while (times.at(-1)! < times[0]! + duration) times.push(await frame())
  return Math.max(...times.slice(1).map((time, at) => time - times[at]!))
}
