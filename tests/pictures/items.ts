import { button, choose, column, hold } from '../support/items-page.ts'
import { fillMagazine } from './magazine.ts'
import type { Picture } from './take.ts'

export const signedIn = true

export const pictures: Record<string, Picture> = {
  list: async app => {
    const page = await app.window()
    await button(page, '작업').waitFor()
    // Created in another window, so that the main one gets change events.
    await fillMagazine(await app.window('capture'))
    await page.setViewportSize({ width: 1280, height: 800 })
    await button(page, '작업').click()
    await choose(page, ['묶기', 'period'])
    await button(page, '+ 작업 추가').click()
    await page.keyboard.insertText('원고 재촉 전화 내일 오전 10시')
    return page
  },
  board: async app => {
    const page = await app.window()
    await page.keyboard.press('Escape')
    await choose(page, '기간 보드')
    await button(page, '여는 글 초고 쓰기').click()
    return page
  },
  'board-drag': async app => {
    const page = await app.window()
    await page.locator('.detail').getByRole('button', { name: '닫기' }).click()
    await column(page, '올해').getByRole('button', { name: '+ 추가' }).click()
    await page.keyboard.insertText('도서전 부스 신청 다음 달')
    await hold(page, button(page, '인쇄소에서 종이 견본 받기'), '오늘')
    return page
  },
  'kanban-drag': async app => {
    const page = await app.window()
    await page.mouse.move(10, 400)
    await page.mouse.up()
    await page.getByRole('button', { name: /^봄호 편집, / }).click()
    await choose(page, '칸반')
    await hold(page, button(page, '표지 문구 세 가지로 좁히기 상태 끌어 옮기기'), '답 기다림')
    return page
  },
  kanban: async app => {
    const page = await app.window()
    await page.mouse.move(10, 400)
    await page.mouse.up()
    await button(page, '보기').click()
    return page
  },
  notes: async app => {
    const page = await app.window()
    await page.keyboard.press('Escape')
    await button(page, '노트').click()
    await choose(page, '카드', ['노트 묶기', 'vesk'])
    return page
  },
}
