import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { SLIP_MS } from '#renderer/ui/line-queue.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForFile } from './support/test-folder.ts'

const userData = folderForFile()

test('tasks are added and task states arranged by keyboard alone, without losing one’s place', async () => {
  await using app = await startSignedIn({ userData })
  const page = await app.window()
  const { keyboard } = page
  const focused = () =>
    page.evaluate(() => {
      const { ariaLabel, textContent } = document.activeElement!
      return document.activeElement === document.body ? 'nothing' : ariaLabel || textContent
    })
  const at = (name: string) => expect.poll(focused).toBe(name)
  /** Types names without a pause, also while the last one is being saved. */
  const typeOn = (names: string) => keyboard.type(names, { delay: 20 })

  await page.getByRole('button', { name: '+ 새 베스크' }).press('Enter')
  await typeOn('여름호\n\n봄호\n')
  await page.getByRole('heading', { name: '봄호' }).waitFor()
  await at('+ 새 베스크')

  // Enter closes an empty field, but not right after it was opened.
  await keyboard.press('Enter')
  await at('새 베스크')
  await keyboard.press('Enter')
  await at('새 베스크')
  await pause(SLIP_MS)
  await keyboard.press('Enter')
  await at('+ 새 베스크')
  const newGroup = page.getByRole('button', { name: '새 그룹' })
  await newGroup.press('Enter')
  await newGroup.waitFor({ state: 'hidden' })
  await keyboard.press('Escape')
  await newGroup.and(page.locator(':focus')).waitFor()

  await page.getByRole('button', { name: '+ 할 일 추가' }).focus()
  await keyboard.press('Enter')
  for (const title of ['차례 정하기', '표지 고르기']) {
    await at('새 할 일')
    await keyboard.insertText(title)
    await keyboard.press('Enter')
  }
  await expect
    .poll(() => page.locator('.card .title').allTextContents())
    .toEqual(['차례 정하기', '표지 고르기'])
  await at('새 할 일')
  await keyboard.press('Escape')
  await at('+ 할 일 추가')

  await page.getByRole('button', { name: '베스크 설정' }).press('Enter')
  await page.getByRole('button', { name: '상태 추가' }).focus()
  for (const name of ['교정', '검토']) {
    await keyboard.press('Enter')
    await at('상태 이름')
    await keyboard.insertText(name)
    await keyboard.press('Enter')
    await at('+ 상태 추가')
  }
  // A refused name returns once the next one is stored.
  await keyboard.press('Enter')
  await at('상태 이름')
  await pause(SLIP_MS)
  await keyboard.press('Enter')
  await page.getByRole('alert').getByText('상태 이름은 1–40자로 입력하세요').waitFor()
  await typeOn('검토\n조판\n')
  await expect.poll(() => page.getByLabel('상태 이름').inputValue()).toBe('검토')
  await page.getByRole('alert').getByText('상태 이름이 겹칩니다').waitFor()
  await keyboard.press('Escape')
  const row = (name: string) => page.getByRole('listitem').filter({ hasText: name })
  const states = () => page.locator('.vset li > .cut').allTextContents()
  /** Presses Tab once the last write has ended: until then, it would skip the disabled buttons. */
  const tab = async () => {
    await page.locator('.vset .add:enabled', { hasText: '상태 추가' }).waitFor()
    await keyboard.press('Tab')
  }
  await row('검토').getByRole('button', { name: '상태 위로' }).press('Enter')
  await expect.poll(states).toEqual(['할 일', '진행 중', '검토', '교정', '조판', '완료'])
  await at('상태 위로')
  // At the end of the list, one press too many does nothing, and Tab goes on from there.
  await keyboard.press('Enter')
  await expect.poll(states).toEqual(['할 일', '검토', '진행 중', '교정', '조판', '완료'])
  await keyboard.press('Enter')
  await tab()
  await at('상태 아래로')
  await row('검토').getByRole('button', { name: '삭제' }).press('Enter')
  await expect.poll(states).toEqual(['할 일', '진행 중', '교정', '조판', '완료'])
  await tab()
  await at('이름 바꾸기')
  // Each new name for the tasks to do replaces the last one.
  for (const name of ['남은 일', '할 것']) {
    await page.getByRole('button', { name: '이름 바꾸기' }).first().press('Enter')
    await at('상태 이름')
    await keyboard.insertText(name)
    await keyboard.down('Enter')
    await expect.poll(states).toEqual([name, '진행 중', '교정', '조판', '완료'])
    await at('이름 바꾸기')
    // A key that is still held doesn't open the field again.
    await keyboard.down('Enter')
    await at('이름 바꾸기')
    await keyboard.up('Enter')
  }

  await app.run(({ desktop }) => desktop.answers.push({ filePaths: ['/Applications/Notes.app'] }))
  await page.getByRole('button', { name: '+ 앱' }).press('Enter')
  await page.getByRole('button', { name: '인자' }).focus()
  for (const [text, key] of [
    ['--kept', 'Enter'],
    ['--dropped', 'Escape'],
  ] as const) {
    await keyboard.press('Enter')
    await at('앱 실행 인자')
    await keyboard.insertText(text)
    await keyboard.press(key)
    await at('인자')
  }
  await page.getByRole('button', { name: '선반으로' }).press('Enter')
  await at('벽으로')
  const vesks = await page.evaluate(() => orvanel.workspaces.list())
  expect(vesks).toMatchObject([
    { name: '여름호' },
    { name: '봄호', resources: [{ args: '--kept', openOnStart: false }] },
  ])

  // The settings are still open: they close together with the header, and must not keep the page's error message.
  await page.getByRole('button', { name: '시작', exact: true }).press('Enter')
  await page.getByRole('timer').waitFor()
  await page.getByRole('button', { name: '베스크 설정', expanded: false }).waitFor()
})
