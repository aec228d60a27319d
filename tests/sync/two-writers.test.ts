import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Cloud, startCloud } from '#local/cloud/cloud.ts'
import { BodySamples } from '#shared/body/samples.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { startApp } from '../app.ts'
import { rememberSession } from '../signed-in.ts'

declare const orvanel: OrvanelApi

const ME = 'haneul@example.com'
const APPLY = '/rest/v1/rpc/orvanel_apply'
const folder = mkdtempSync(join(tmpdir(), 'orvanel-writers-'))
let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud({ folder: join(folder, 'cloud') })
})
afterAll(async () => {
  await cloud.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 })
})

async function device(name: string) {
  const userData = join(folder, name)
  rememberSession(userData, cloud, ME)
  const app = await startApp({ userData, env: cloud.environment })
  const page = await app.window()
  const status = () => page.evaluate(() => orvanel.sync.status())
  await expect.poll(status, { timeout: 20_000 }).toMatchObject({ hasSynced: true, connected: true })
  return { app, page, status }
}

const body = (page: Page) => page.getByRole('textbox', { name: '본문' })

test('whatever two windows and another device write into one task is stored, in a conflict, or still on screen', async () => {
  const desk = await device('desk')
  await using _desk = desk.app
  const laptop = await device('laptop')
  await using _laptop = laptop.app
  const id = await desk.page.evaluate(async () => {
    const { id } = await orvanel.items.create({ title: '여는 글', body: '첫 줄\n둘째 줄\n셋째 줄' })
    await orvanel.floating.open({ kind: 'item', itemId: id })
    return id
  })
  for (const { page } of [desk, laptop]) {
    await page.getByRole('button', { name: '작업', exact: true }).click()
    await page.getByRole('button', { name: '여는 글', exact: true }).click({ timeout: 20_000 })
  }
  const windows = [desk.page, await desk.app.window('floating'), laptop.page]
  for (const window of windows) await body(window).waitFor()

  const random = new BodySamples(7)
  const words: string[] = []
  for (let step = 0; step < 20; step++) {
    const window = random.pick(windows)
    const word = `말${step}.`
    words.push(word)
    // The caret goes to the end of a line, as a person would put it there.
    await window.evaluate(line => {
      const lines = document.querySelectorAll('.body-text > p')
      document.querySelector<HTMLElement>('.body-text')!.focus()
      getSelection()!.selectAllChildren(lines[line % lines.length]!)
      getSelection()!.collapseToEnd()
    }, random.below(3))
    await window.waitForTimeout(20)
    await window.keyboard.insertText(word)
    if (random.below(6) === 0) void cloud.faults.refuse(APPLY, 503)
    if (random.below(6) === 0) void cloud.faults.dropAnswer(APPLY)
    if (random.below(4) === 0) void cloud.faults.delay(APPLY, 300)
    await window.waitForTimeout(random.below(700))
  }

  const found = async () => {
    const screens = await Promise.all(windows.map(window => window.locator('.item-detail').innerText()))
    const item = await desk.page.evaluate(id => orvanel.items.get(id), id)
    const text = [
      item!.body,
      ...cloud.rows(ME, 'conflicts').map(row => JSON.stringify(row)),
      ...screens,
    ].join()
    return words.filter(word => !text.includes(word))
  }
  await expect.poll(desk.status, { timeout: 30_000 }).toMatchObject({ pendingUploads: 0, uploading: false })
  await expect.poll(laptop.status, { timeout: 30_000 }).toMatchObject({ pendingUploads: 0, uploading: false })
  expect(await found()).toEqual([])

  // Once every window has chosen, all show the same.
  for (const window of windows) {
    const theirs = window.getByRole('button', { name: '이걸로' })
    await window.bringToFront()
    if (await theirs.isVisible()) await theirs.click()
  }
  await expect
    .poll(async () => new Set(await Promise.all(windows.map(window => body(window).innerText()))).size, {
      timeout: 20_000,
    })
    .toBe(1)
}, 120_000)
