import { button } from '../support/items-page.ts'
import type { Picture } from './take.ts'

export const signedIn = true

export const pictures: Record<string, Picture> = {
  /** Rows in several states: hovered, open, done and too long, below a message. */
  states: async app => {
    const page = await app.window()
    // Wide enough for the open task not to cover anything.
    await page.setViewportSize({ width: 1720, height: 600 })
    await button(page, '작업').click()
    await (await app.window('capture')).evaluate(async () => {
      const { items } = orvanel
      await items.create({ title: '위에 올린 작업 내일' })
      await items.create({ title: '연 작업 오늘 오후 2시', priority: 'high' })
      await items.create({ title: '지울 작업' })
      await items.toggle((await items.create({ title: '끝낸 작업 오늘' })).id)
      const title =
        '내년 봄에 새로 여는 책방의 첫 번째 전시를 위해 옥인동 이웃들의 오래된 사진을 모으고 허락받기 다음 주'
      const { id } = await items.create({ title, priority: 'medium' })
      await items.setTags(id, { keep: [], names: ['전시', '옥인동 이웃들'], seen: [] })
      await items.create({ title: 'Incomprehensibilities-of-the-Donaudampfschifffahrtsgesellschaft.pdf' })
    })
    await page
      .getByRole('listitem')
      .filter({ hasText: '지울 작업' })
      .getByRole('button', { name: '삭제' })
      .click()
    await button(page, '연 작업').click({ position: { x: 10, y: 10 } })
    await button(page, '위에 올린 작업').hover({ position: { x: 10, y: 10 } })
    return page
  },
}
