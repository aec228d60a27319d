import { expect, test } from 'vitest'
import { startApp } from '../support/app.ts'
import { button } from '../support/items-page.ts'
import { livedInProfile } from '../support/lived-in.ts'
import { folderForTest } from '../support/test-folder.ts'

test('a search that finds hundreds of tasks renders them as they are scrolled to', async () => {
  const userData = folderForTest()
  await livedInProfile(userData, { vesks: 1, open: 0, finished: 1600, sessions: 0 })
  await using app = await startApp({ userData })
  const page = await app.window()
  await button(page, '캘린더').click()
  await page.getByRole('button', { name: '일정 검색' }).click()
  await page.getByRole('searchbox').fill('회의')

  const [results, hits] = [page.locator('.cal-results'), page.locator('.cal-hit')]
  const sum = (text: string | RegExp) => results.locator('.sum', { hasText: text })
  await sum(/\d개 불러옴/).waitFor()
  await button(page, '더 보기').click()
  const found = Number(/\d+/.exec((await sum(/검색 결과 \d/).textContent())!)![0])
  expect(found).toBeGreaterThan(1000)

  // Opened again, the search brings back as many, but renders only the first.
  await button(page, '검색 닫기').click()
  await button(page, '일정 검색').click()
  await sum(`검색 결과 ${found}개`).waitFor()
  await expect.poll(() => hits.count()).toBe(100)

  await hits.last().focus()
  await hits.nth(100).waitFor({ state: 'attached' })
  await page.keyboard.press('ArrowDown')
  await hits.nth(100).and(page.locator(':focus')).waitFor()

  await results.evaluate(list => list.scrollTo(0, list.scrollHeight))
  await hits.nth(found - 1).waitFor({ state: 'attached' })
})
