import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '#local/cloud/cloud.ts'
import { ME, startAccount } from './support/account.ts'
import { startApp } from './support/app.ts'
import { clickToClose } from './support/click-to-close.ts'
import { focused } from './support/keyboard.ts'
import { folderForFile } from './support/test-folder.ts'

const folder = folderForFile()
const email = 'haneul@example.com'
let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud({ folder: join(folder, 'cloud') })
})
afterAll(async () => {
  await cloud.stop()
})

test('a user signs in through the browser, works, exports the data and deletes the account', async () => {
  const userData = join(folder, 'device')
  await using app = await startApp({ userData, env: cloud.environment })

  const entry = await app.window()
  const google = entry.getByRole('button', { name: 'Google로 계속' })
  const opened = () => app.run(({ desktop }) => desktop.opened)
  /** Answers the address that the app opens in the browser. */
  async function begin(): Promise<string> {
    const seen = (await opened()).length
    await google.press('Enter')
    return vi.waitUntil(
      async () => {
        const address = (await opened())[seen]
        // All sign-ins on a machine use the same port, and another story may have taken it: try again.
        if (!address && (await entry.getByRole('alert').isVisible())) await google.press('Enter')
        return address
      },
      { timeout: 40_000, interval: 200 },
    )
  }
  await begin()
  await entry.getByText('로그인 중…').waitFor()
  await entry.getByRole('button', { name: '취소' }).press('Enter')
  await expect.poll(() => focused(entry)).toBe('Google로 계속')
  const page = await begin()
  expect(page).toContain(cloud.config.url)
  await cloud.chooseAccount(page, email, '김하늘')
  await app.relaunched()

  const main = await app.window()
  // Refused until the account's task states have first been downloaded.
  await vi.waitFor(() => main.evaluate(() => orvanel.items.create({ title: '우산 챙기기' })), 15_000)
  await expect.poll(() => cloud.rows(email, 'items')).toMatchObject([{ title: '우산 챙기기' }])

  const usage = cloud.faults.hold('/v1/images/usage')
  await main.keyboard.press('Meta+,')
  const settings = main.getByRole('dialog', { name: '설정' })
  await settings.getByText(email).waitFor()
  await settings.getByText(/^동기화됨 · 마지막 \d\d:\d\d$/).waitFor()
  // The buttons stay where they are when the server answers.
  const answer = await usage
  const place = await settings.getByRole('button', { name: '자료 내보내기' }).boundingBox()
  answer()
  await settings.getByText('이미지 저장 공간').waitFor()
  expect(await settings.getByRole('button', { name: '자료 내보내기' }).boundingBox()).toEqual(place)
  const file = join(folder, 'export.json')
  // Here, today isn't the same day as in UTC.
  const timeZone = new Date().getUTCHours() < 11 ? 'Pacific/Pago_Pago' : 'Pacific/Kiritimati'
  await app.run((_, zone) => Object.assign(process.env, { TZ: zone }).TZ, timeZone)
  await app.run(({ desktop }, filePath) => void desktop.answers.push({ filePath }), file)
  await settings.getByRole('button', { name: '자료 내보내기' }).press('Enter')
  await settings.getByText('이 기기의 자료를 내보냈습니다.').waitFor()
  await expect.poll(() => focused(main)).toBe('자료 내보내기')
  const today = new Date().toLocaleDateString('sv', { timeZone: 'UTC' })
  expect(await app.run(({ desktop }) => desktop.dialogs.at(-1)?.defaultPath)).toBe(`오르바넬-${today}.json`)
  const exported = JSON.parse(readFileSync(file, 'utf8'))
  expect(exported.account).toMatchObject({ email, name: '김하늘' })
  expect(exported.data.items).toMatchObject([{ title: '우산 챙기기' }])

  await settings.getByRole('button', { name: '계정 삭제', exact: true }).click()
  const remove = settings.getByRole('button', { name: '계정 영구 삭제' })
  const phrase = settings.getByPlaceholder('계정 삭제')
  await phrase.fill('계정 삭제 ')
  expect(await remove.isEnabled()).toBe(false)
  await settings.getByText('확인 문구: 계정 삭제').waitFor()
  await phrase.fill('계정 삭제')
  const relaunched = app.relaunched()
  await clickToClose(remove)
  await relaunched
  // This launch finishes the deletion by itself, and restarts once more.
  await app.relaunched()
  await (await app.window()).getByRole('button', { name: 'Google로 계속' }).waitFor()
  expect(cloud.rows(email, 'items')).toEqual([])
  const [namespace] = readdirSync(join(userData, 'profiles'))
  expect(readdirSync(join(userData, 'profiles', namespace!))).toEqual([])
  expect(readdirSync(join(userData, 'backups'))).toEqual([])
})

test.each([
  ['its vesks disappear', true, false],
  ['an upload is refused', false, false],
  ['an upload is refused that had failed before', false, true],
])('a connected device closes an account that another one deleted: %s', async (_, withVesk, failed) => {
  await using account = await startAccount()
  const { app, page, uploaded } = await account.device()
  if (withVesk) await page.evaluate(() => orvanel.workspaces.create('연구'))
  await uploaded()
  const write = () => page.evaluate(() => orvanel.items.create({ title: '우산 챙기기' }))
  if (failed) {
    account.cloud.faults.offline = true
    await write()
    await page.getByText('동기화 실패').first().waitFor()
  }
  const [vesk] = account.cloud.rows<{ id: string }>(ME, 'workspaces')
  if (vesk) account.cloud.deleteRow(ME, 'workspaces', vesk.id)
  account.cloud.closeAccount(ME)
  account.cloud.faults.offline = false
  if (!vesk) await write()
  await app.relaunched()
  await (await app.window()).getByText('다른 기기에서 계정 삭제가 확인되어').waitFor()
})
