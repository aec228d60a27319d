import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { OrvanelApi } from '#window-api/api.ts'
import { startApp } from './app.ts'
import { rememberAccount } from './signed-in.ts'

declare const orvanel: OrvanelApi

const userData = mkdtempSync(join(tmpdir(), 'orvanel-profile-'))
afterEach(() => rmSync(userData, { recursive: true, force: true }))

test('a thought written in one window reaches the others, and is there after a restart', async () => {
  rememberAccount(userData)
  await using app = await startApp({ userData })
  const main = await app.window()
  const capture = await app.window('capture')
  const heard = main.evaluate(
    () =>
      new Promise<string[]>(resolve => {
        const stop = orvanel.data.onChanged(({ tables }) => {
          stop()
          resolve(tables)
        })
      }),
  )
  for (const page of [main, capture]) {
    await page.evaluate(() => void orvanel.account.onPrepareLeave(() => ({ ok: true })))
  }
  const item = await capture.evaluate(() => orvanel.items.create({ title: '우산 챙기기' }))
  expect(await heard).toEqual(['items', 'item_completions', 'task_timeboxes'])

  await app.restart()
  const items = await (await app.window()).evaluate(() => orvanel.items.list())
  expect(items).toEqual([item])
})
