import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApp } from './support/app.ts'
import { rememberAccount } from './support/signed-in.ts'
import { folderForFile } from './support/test-folder.ts'

const userData = folderForFile()

const OWN = join(import.meta.dirname, '../renderer/assets/rooms/jeju-studio.jpg')

const picker = (page: Page) => page.getByRole('dialog', { name: '베스크 배경' })
const tile = (page: Page, name: string) => picker(page).getByRole('button', { name, exact: true })
const wall = (page: Page) =>
  page.locator('.room').evaluate(room => {
    const picture = room.querySelector('.room-picture')
    const shown = picture && getComputedStyle(picture).backgroundImage
    return (
      shown?.match(/([a-z-]+)-[\w-]{8}\.jpg/)?.[1] ??
      (picture ? 'own' : getComputedStyle(room).backgroundColor)
    )
  })

async function openPicker(page: Page) {
  await page.getByRole('button', { name: '베스크 설정' }).click()
  await page.getByRole('button', { name: '배경 바꾸기' }).click()
  await picker(page).waitFor()
}

test('the user chooses a vesk’s background for light and dark mode, and it is kept', async () => {
  rememberAccount(userData)
  await using app = await startApp({ userData })
  let page = await app.window()
  await page.evaluate(() => orvanel.workspaces.create('봄호'))
  await page.getByRole('button', { name: '봄호', exact: true }).click()
  await expect.poll(() => wall(page)).toBe('hanok-photo')
  const setDark = (dark: boolean) =>
    app.run(({ desktop }, dark) => {
      desktop.dark = dark
    }, dark)
  await setDark(true)
  await expect.poll(() => wall(page)).toBe('hanok-photo-night')
  await setDark(false)

  await openPicker(page)
  await tile(page, '쑥빛').click()
  await expect.poll(() => wall(page)).toBe('rgb(199, 208, 194)')
  await expect.poll(() => picker(page).getByRole('slider').count()).toBe(0)
  await tile(page, '비 오는 카페').click()
  await expect.poll(() => wall(page)).toBe('rainy-cafe')
  await picker(page).getByRole('slider').press('ArrowRight')
  await picker(page).getByText('17%').waitFor()

  // The dialog is cancelled at first, then a file is chosen that isn't a picture.
  const choose = tile(page, '+ 내 이미지 선택')
  await choose.click()
  await choose.click({ trial: true })
  await app.run(({ desktop }, path) => void desktop.answers.push({ filePaths: [path] }), import.meta.filename)
  await choose.click()
  await picker(page).getByRole('alert').waitFor()
  await expect.poll(() => wall(page)).toBe('rainy-cafe')
  await app.run(({ desktop }, path) => void desktop.answers.push({ filePaths: [path] }), OWN)
  await choose.click()
  await expect.poll(() => wall(page)).toBe('own')
  await expect.poll(() => tile(page, '내 이미지').getAttribute('aria-pressed')).toBe('true')

  await choose.and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Escape')
  await picker(page).waitFor({ state: 'hidden' })
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('베스크 설정')
  await app.restart()
  page = await app.window()
  await page.getByRole('button', { name: '봄호', exact: true }).click()
  await expect.poll(() => wall(page)).toBe('own')
  await openPicker(page)
  await tile(page, 'AI로 만들기').click()
  await picker(page).getByText('AI를 사용하려면 오르바넬에 로그인하세요').waitFor()
})
