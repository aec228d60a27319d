import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { openActivityPanel } from './support/activity.ts'
import { compose, focused } from './support/keyboard.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'

let userData = ''
beforeEach(() => {
  userData = folderForTest()
})

const settingsOf = (page: Page) => page.getByRole('dialog', { name: '설정' })

test('the settings can be opened, changed and closed by keyboard', async () => {
  await using app = await startSignedIn({ userData })
  const page = await app.window()
  const entry = page.getByRole('button', { name: '설정', exact: true })
  await entry.press('Enter')
  const settings = settingsOf(page)
  await expect.poll(() => focused(page)).toBe('닫기')

  await settings.getByRole('button', { name: '화면', exact: true }).press('Enter')
  await settings.getByRole('button', { name: '다크' }).press('Enter')
  for (const window of [page, await app.window('capture')]) {
    await expect
      .poll(() => window.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches))
      .toBe(true)
  }
  await settings.getByRole('combobox').focus()
  await settings.getByRole('combobox').selectOption('English (United States)')
  // In the new language, since the user may not understand the window's current one.
  await settings.getByText('Restart Orvanel to apply this language').waitFor()
  await settings.locator('select:focus').waitFor()
  await expect.poll(() => settings.getByRole('heading', { name: '화면 모드' }).isVisible()).toBe(true)

  await page.keyboard.press('Escape')
  await settings.waitFor({ state: 'hidden' })
  await expect.poll(() => focused(page)).toBe('설정')
  await app.restart()
  await (await app.window()).getByRole('button', { name: 'Settings', exact: true }).waitFor()
})

test('after changing a setting while writing, the user can go on writing', async () => {
  await using app = await startSignedIn({ userData })
  const page = await app.window()
  await page.evaluate(() => orvanel.items.create({ title: '편지' }))
  await page.getByRole('button', { name: '작업', exact: true }).click()
  await page.getByRole('button', { name: '편지', exact: true }).click()
  for (const name of ['제목', '본문']) {
    await page.getByRole('textbox', { name }).click()
    await page.keyboard.press('End')
    await page.keyboard.type(' to')
    await page.keyboard.press('Meta+,')
    // Pressing a label moves the page's selection there.
    await settingsOf(page).getByRole('button', { name: '화면', exact: true }).click()
    await settingsOf(page).getByRole('button', { name: '다크' }).click()
    await page.keyboard.press('Escape')
    await settingsOf(page).waitFor({ state: 'hidden' })
    await page.keyboard.type(' Anna')
  }
  await expect
    .poll(() =>
      page.evaluate(async () => (await orvanel.items.list()).map(({ title, body }) => [title, body])),
    )
    .toEqual([['편지 to Anna', ' to Anna']])
})

test('neither a key nor another section closes a rhythm with unsaved changes', async () => {
  await using app = await startSignedIn({ userData })
  const page = await app.window()
  await page.getByRole('button', { name: '설정', exact: true }).click()
  const settings = settingsOf(page)
  await settings.getByRole('button', { name: '리듬', exact: true }).click()
  await settings.getByRole('button', { name: '새 리듬' }).click()
  const refusal = settings.getByText('리듬을 저장하거나 편집을 취소하세요')

  await settings.getByLabel('리듬 이름').focus()
  await compose(page, '밤')
  await page.keyboard.press('Escape')
  await page.keyboard.insertText('밤')
  expect([await settings.getByLabel('리듬 이름').inputValue(), await refusal.count()]).toEqual(['밤', 0])

  // The browser itself would close a dialog at the second Escape.
  for (const _ of [1, 2, 3]) await page.keyboard.press('Escape')
  await refusal.waitFor()
  await settings.getByRole('button', { name: '연결', exact: true }).click()
  await settings.getByRole('button', { name: '닫기', exact: true }).click()
  await expect.poll(() => settings.getByLabel('리듬 이름').isVisible()).toBe(true)

  await settings.getByRole('button', { name: '편집 취소' }).click()
  await page.keyboard.press('Escape')
  await settings.waitFor({ state: 'hidden' })
})

test('typed exclusions are saved or cancelled before the settings close, and a refused address says why', async () => {
  await using app = await startSignedIn({ userData })
  const page = await app.window()
  const panel = await openActivityPanel(page)
  const press = (name: string) => settingsOf(page).getByRole('button', { name, exact: true }).click()
  await press('제외 목록')
  const sites = panel.getByLabel('사이트 · 하위 도메인 포함')
  await sites.fill('bank.example\nhttps://clinic.example')
  await page.keyboard.press('Escape')
  await panel.getByText('입력을 저장하거나 취소하세요').waitFor()
  await press('연결')
  await press('제외 목록 저장')
  await panel.getByText('제외 사이트에는 주소의 호스트만 입력하세요 (예: example.com)').waitFor()

  await sites.fill('bank.example')
  await press('제외 목록 저장')
  await panel.getByRole('alert').waitFor({ state: 'detached' })
  await sites.fill('')
  await press('취소')
  expect(await sites.inputValue()).toBe('bank.example')
  await page.keyboard.press('Escape')
  await settingsOf(page).waitFor({ state: 'hidden' })
  expect(await page.evaluate(async () => (await orvanel.activity.state()).settings)).toMatchObject({
    excludedSites: ['bank.example'],
  })
})
