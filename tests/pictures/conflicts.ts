import { randomUUID } from 'node:crypto'
import { button, choose } from '../support/items-page.ts'
import { fillMagazine } from './magazine.ts'
import type { Picture } from './take.ts'

export const signedIn = true

export const pictures: Record<string, Picture> = {
  conflicts: async (app, _google, cloud) => {
    const page = await app.window()
    await button(page, '작업').waitFor()
    await fillMagazine(await app.window('capture'))
    const [items, vesks, tags] = await page.evaluate(() =>
      Promise.all([orvanel.items.list(), orvanel.workspaces.list(), orvanel.tags.list()]),
    )
    const record = (table: string, rowId: string, hoursAgo: number, theirs: object, mine: object) =>
      cloud.changeRow('jiwoo@example.com', 'conflicts', randomUUID(), {
        table_name: table,
        row_id: rowId,
        device_id: randomUUID(),
        fields: JSON.stringify(Object.keys(theirs).filter(column => column !== 'kind')),
        theirs: JSON.stringify(theirs),
        mine: JSON.stringify({ op: 'PATCH', ...mine }),
        created_at: new Date(Date.now() - hoursAgo * 3_600_000).toISOString(),
      })
    const opening = '‘다시 피는 것들’로 시작해 볼 것.'
    record(
      'items',
      items.find(({ title }) => title === '여는 글 초고 쓰기')!.id,
      30,
      { kind: 'task', due_date: '2026-03-13', body: `${opening}\n화분 이야기는 빼고 사람부터.` },
      { due_date: '2026-03-12', body: `${opening}\n겨울을 난 화분 이야기에서 사람 이야기로 넘어간다.` },
    )
    const tagIds = JSON.stringify(tags.slice(0, 2).map(({ id }) => id))
    record(
      'items',
      randomUUID(),
      20,
      { kind: 'note', title: '이웃 사진 전시', tag_ids: tagIds },
      { op: 'DELETE' },
    )
    record('workspaces', vesks[0]!.id, 2, { name: '봄호 준비' }, { name: vesks[0]!.name })

    await page.setViewportSize({ width: 1280, height: 800 })
    await button(page, '작업').click()
    await choose(page, '기간 보드')
    await button(page, '충돌 확인 3').click()
    await page.getByRole('article').nth(2).waitFor()
    return page
  },
  'conflicts-narrow': async app => {
    const page = await app.window()
    await page.setViewportSize({ width: 560, height: 800 })
    return page
  },
  'conflicts-en': async app => {
    await app.quit()
    await app.start(['--lang=en-GB'])
    const page = await app.window()
    await page.setViewportSize({ width: 1280, height: 800 })
    await page.getByRole('button', { name: /conflicts/i }).click()
    await page.getByRole('article').nth(2).waitFor()
    return page
  },
}
