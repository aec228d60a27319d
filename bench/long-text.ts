import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { App } from '#local/desktop/launch.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { startSignedIn } from '../tests/signed-in.ts'
import { keyPress } from './key-press.ts'
import type { BenchRow } from './row.ts'

declare const orvanel: OrvanelApi

const LINE = '겨울을 난 화분 이야기에서 사람 이야기로 넘어간다. '.repeat(3).trim()
const LINES = Math.ceil(200_000 / new TextEncoder().encode(`${LINE}\n`).length)

/** Writing in the middle of a note of 200 KB, while it is saved; the floor is a bare editable page of the same text. */
export async function benchLongText(): Promise<BenchRow[]> {
  return [
    { name: 'a key press in a note of 200 KB', milliseconds: await inNote(), floor: await inBarePage() },
  ]
}

async function inNote(): Promise<number> {
  const userData = mkdtempSync(join(tmpdir(), 'orvanel-bench-'))
  try {
    await using app = await startSignedIn({ userData })
    const page = await app.window()
    await page.evaluate(
      body => orvanel.items.create({ title: '긴 글', kind: 'note', body }),
      Array(LINES).fill(LINE).join('\n'),
    )
    await page.getByRole('button', { name: '노트', exact: true }).click()
    await page.getByRole('button', { name: '긴 글', exact: true }).click()
    await page.getByRole('textbox', { name: '본문' }).locator('p').nth(3).click()
    return await keyPress(page)
  } finally {
    rmSync(userData, { recursive: true, force: true, maxRetries: 20 })
  }
}

async function inBarePage(): Promise<number> {
  await using app = await App.launch(join(import.meta.dirname, 'empty/main.ts'))
  const page = await app.window()
  await page.setContent(`<div contenteditable>${`<p>${LINE}</p>`.repeat(LINES)}</div>`)
  await page.locator('p').nth(3).click()
  return await keyPress(page)
}
