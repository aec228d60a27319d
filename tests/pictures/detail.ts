import type { Page } from 'playwright-core'
import type { App } from '../support/app.ts'
import type { Picture } from './take.ts'

export const signedIn = true

/** Opens a task that has every property a detail can show, beside its board. */
async function openTask(app: App): Promise<Page> {
  const page = await app.window()
  await page.getByRole('button', { name: '작업', exact: true }).waitFor()
  await page.evaluate(async () => {
    const { items, workspaces } = orvanel
    const day = (shift: number, hour = 12, minute = 0) => {
      const at = new Date()
      at.setDate(at.getDate() + shift)
      at.setHours(hour, minute, 0, 0)
      return at
    }
    const key = (at: Date) => new Intl.DateTimeFormat('sv-SE').format(at)
    const { id: vesk } = await workspaces.create('봄호 편집')
    await items.add(vesk, '이도현 필자에게 원고 재촉하기 오늘')
    const task = await items.create({
      title: '여는 글 초고 쓰기',
      workspaceId: vesk,
      priority: 'high',
      dueDate: key(day(0)),
      body: '‘다시 피는 것들’로 시작해 볼 것. 겨울을 난 화분 이야기에서 사람 이야기로 넘어간다.\n- 첫 문단: 이월 말, 베란다의 수선화\n- 가운데: 필자 네 분의 글을 한 줄씩 소개\n- 1,200자 안에서 끝낼 것',
    })
    await items.setTime(task.id, '14:00', '15:30')
    await items.setDeadline(task.id, key(day(4)), null)
    await items.setTags(task.id, { keep: [], names: ['글'], seen: [] })
    for (const [start, end] of [
      [day(0, 14), day(0, 15, 30)],
      [day(1, 9, 30), day(1, 10, 30)],
    ] as const) {
      await items.saveTimebox({
        id: crypto.randomUUID(),
        itemId: task.id,
        start: start.toISOString(),
        end: end.toISOString(),
        seen: null,
      })
    }
  })
  await page.getByRole('button', { name: '작업', exact: true }).click()
  await page.getByRole('button', { name: '여는 글 초고 쓰기', exact: true }).click()
  await page.getByRole('textbox', { name: '제목' }).waitFor()
  await page.getByRole('combobox', { name: '베스크' }).waitFor()
  return page
}

export const pictures: Record<string, Picture> = {
  detail: openTask,
  'detail-timebox': async app => {
    const page = await app.window()
    await page.getByRole('button', { name: '블록 추가' }).click()
    return page
  },
  'small-item': async app => {
    const page = await app.window()
    await page.getByRole('button', { name: '취소', exact: true }).click()
    await page.getByRole('button', { name: '플로팅', exact: true }).click()
    const window = await app.window('floating')
    await window.getByRole('combobox', { name: '베스크' }).waitFor()
    return window
  },
}
