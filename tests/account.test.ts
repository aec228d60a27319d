import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '#local/cloud/cloud.ts'
import type { OrvanelApi } from '#window-api/api.ts'
import { type App, startApp } from './app.ts'

declare const orvanel: OrvanelApi

const folder = mkdtempSync(join(tmpdir(), 'orvanel-account-story-'))
const email = 'haneul@example.com'
let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud({ folder: join(folder, 'cloud') })
})
afterAll(async () => {
  await cloud.stop()
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 })
})

/** The main window, with every window ready to let go of its profile. */
async function windows(app: App) {
  const main = await app.window()
  for (const page of [main, await app.window('capture')]) {
    await page.evaluate(() => void orvanel.account.onPrepareLeave(() => ({ ok: true })))
  }
  return main
}

test('one signs in through the browser, works, takes the data along and deletes the account', async () => {
  const userData = join(folder, 'device')
  await using app = await startApp({ userData, env: cloud.environment })
  const state = async () => (await app.window()).evaluate(async () => (await orvanel.account.status()).state)

  const signedOut = await windows(app)
  expect(await state()).toBe('signed-out')
  // The window goes away with the restart, and its call with it.
  void signedOut.evaluate(() => orvanel.account.signIn()).catch(() => {})
  const page = await vi.waitFor(async () => {
    const address = (await app.run(({ desktop }) => desktop.opened)).at(-1)
    expect(address).toContain(cloud.config.url)
    return address!
  }, 10_000)
  await cloud.chooseAccount(page, email, '김하늘')
  await app.relaunched()
  expect(await state()).toBe('signed-in')

  const main = await windows(app)
  // Refused until the account's task states have arrived once.
  await vi.waitFor(() => main.evaluate(() => orvanel.items.create({ title: '우산 챙기기' })), 15_000)
  await vi.waitFor(() => expect(cloud.rows(email, 'items')).toMatchObject([{ title: '우산 챙기기' }]), 15_000)

  const file = join(folder, 'export.json')
  await app.run(({ desktop }, filePath) => void desktop.answers.push({ filePath }), file)
  expect(await main.evaluate(() => orvanel.account.exportData())).toMatchObject({ path: file })
  const exported = JSON.parse(readFileSync(file, 'utf8'))
  expect(exported.account).toMatchObject({ email, name: '김하늘' })
  expect(exported.data.items).toMatchObject([{ title: '우산 챙기기' }])

  void main.evaluate(() => orvanel.account.deleteAccount('계정 삭제')).catch(() => {})
  await app.relaunched()
  expect(await state()).toBe('deleting')
  const deleting = await windows(app)
  void deleting.evaluate(() => orvanel.account.deleteAccount('')).catch(() => {})
  await app.relaunched()
  expect(await state()).toBe('signed-out')
  expect(cloud.rows(email, 'items')).toEqual([])
  const [namespace] = readdirSync(join(userData, 'profiles'))
  expect(readdirSync(join(userData, 'profiles', namespace!))).toEqual([])
  expect(readdirSync(join(userData, 'backups'))).toEqual([])
})
