import { expect, test } from 'vitest'
import { button, choose } from './support/items-page.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'

test('a long list returns to the same row: after another page, another view, and a change above', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  await page.evaluate(async () => {
    // Notes of very different heights, which can't be estimated before they are rendered.
    for (let at = 0; at < 300; at++)
      await orvanel.items.create({ kind: 'note', title: `${at}쪽`, body: at % 3 ? '' : '첫 줄\n\n둘째 줄' })
  })
  const menuPlaces = page.evaluate(async () => {
    const seen = new Set<number>()
    for (let frame = 0; frame < 60; frame++) {
      await new Promise(requestAnimationFrame)
      const menu = document.querySelector('.head [aria-haspopup]')
      if (menu) seen.add(menu.getBoundingClientRect().x)
    }
    return seen.size
  })
  await button(page, '노트').click()
  expect(await menuPlaces).toBe(1)
  const top = () =>
    page.locator('.items-body').evaluate(list => {
      const edge = list.getBoundingClientRect().top
      const row = [...list.querySelectorAll('.row')].find(
        row => row.getBoundingClientRect().bottom > edge + 1,
      )
      return (
        row && [row.querySelector('.title')?.textContent, Math.round(row.getBoundingClientRect().top - edge)]
      )
    })
  await page.locator('.items-body .row').first().hover()
  for (let turn = 0; turn < 20; turn++) {
    await page.mouse.wheel(0, 400)
    await page.waitForTimeout(30)
  }
  await page.waitForTimeout(300)
  const seen = await top()
  expect(Number.parseInt(String(seen?.[0]), 10)).toBeLessThan(250)

  await button(page, '휴지통').click()
  await button(page, '뒤로 가기').click()
  await expect.poll(top).toEqual(seen)
  await choose(page, '카드')
  await choose(page, '목록')
  await expect.poll(top).toEqual(seen)
  await button(page, '휴지통').click()
  await page.evaluate(async () => {
    for (const title of ['하나', '둘', '셋']) await orvanel.items.create({ kind: 'note', title })
  })
  await button(page, '뒤로 가기').click()
  await expect.poll(top).toEqual(seen)
  // The focus is on the heading, outside the list.
  await page.keyboard.press('Home')
  await expect.poll(top).toEqual(['셋', 0])
})

test('the lowest task of a kanban is moved by keyboard, and the chosen vesk is added to a group', async () => {
  await using app = await startSignedIn({ userData: folderForTest() })
  const page = await app.window()
  await page.evaluate(async () => {
    const { id } = await orvanel.workspaces.create('봄호')
    for (let at = 0; at < 12; at++) await orvanel.items.create({ title: `${at}쪽`, workspaceId: id })
    await orvanel.groups.create('잡지 일')
  })
  await page.setViewportSize({ width: 900, height: 600 })
  await button(page, '작업').click()
  await choose(page, '칸반')
  await page.getByRole('button', { name: '11쪽 상태 메뉴' }).press('Enter')
  const { y, height } = (await page.getByRole('dialog', { name: '상태 바꾸기' }).boundingBox())!
  expect(y + height).toBeLessThan(600)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.getByRole('region', { name: '진행 중' }).getByText('11쪽').waitFor()

  await button(page, '베스크').click()
  await button(page, '잡지 일').click()
  const list = button(page, '그룹에 베스크 추가: 베스크 선택…')
  const members = () =>
    page.evaluate(async () => (await orvanel.workspaces.list()).filter(({ groupId }) => groupId).length)
  const focused = (name: string) => page.getByRole('menuitem', { name }).and(page.locator(':focus')).waitFor()
  // Neither an arrow on the closed list nor a second Enter adds a vesk.
  await list.press('ArrowDown')
  await page.keyboard.press('Enter')
  await focused('베스크 선택…')
  await page.keyboard.press('Enter')
  await list.and(page.locator(':focus')).waitFor()
  expect(await members()).toBe(0)
  await page.keyboard.press('Enter')
  await focused('베스크 선택…')
  await page.keyboard.press('ArrowDown')
  await focused('봄호')
  await page.keyboard.press('Enter')
  await expect.poll(members).toBe(1)
  await list.and(page.locator(':focus')).waitFor()

  // While the list is open, a click on the button that removes the group only closes the list.
  await list.click()
  const removal = button(page, '그룹 해제 · 베스크 유지')
  await removal.click({ position: { x: 10, y: 10 } })
  expect(await members()).toBe(1)
  await removal.click()
  await expect.poll(members).toBe(0)
})
