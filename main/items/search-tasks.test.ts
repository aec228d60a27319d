import { expect, test } from 'vitest'
import { addDays } from '#shared/dates/date-key.ts'
import type { TaskSearch } from '#shared/records/item-list.ts'
import { openTestItems } from './testing.ts'

test('a search finds words as they are shown, not as they are stored', async () => {
  const app = await openTestItems()
  const body = '**École** 100% [표](https://example.com/plan)'
  await app.addTask('marked', { dueDate: '2020-01-01', body })
  await app.addTask('scattered', { dueDate: '2020-01-01', body: 'p l a n 1 0 0' })
  const found = async (query: string) =>
    (await app.items.searchTasks({ query, where: 'all', pages: 1 })).tasks.map(({ text }) => text)
  const shown = 'École 100% 표 (https://example.com/plan)'
  expect(await found('éCOLE 100%')).toEqual([shown])
  expect(await found('SCATTER')).toEqual(['p l a n 1 0 0'])
  expect(await found('plan')).toEqual([shown])
})

test('a search sends a thousand tasks a page, the earliest first, of the days and the vesk asked for', async () => {
  const app = await openTestItems()
  const vesk = (await app.workspaces.create('업무')).id
  const dayOf = (at: number) => addDays('2020-01-01', at)
  for (let at = 3999; at >= 0; at--) {
    // Every second title has only the letters of the word.
    const title = at % 2 ? `회의 ${at}` : `회사의 일 ${at}`
    await app.addTask(title, { dueDate: dayOf(at), workspaceId: at % 4 === 1 ? vesk : null })
  }
  const search = async (wanted: Partial<TaskSearch>) => {
    const { tasks, more } = await app.items.searchTasks({ query: '회의', where: 'all', pages: 1, ...wanted })
    return [tasks.length, tasks[0]?.title, tasks.at(-1)?.title, more]
  }
  expect(await search({})).toEqual([1000, '회의 1', '회의 1999', true])
  expect(await search({ pages: 2 })).toEqual([2000, '회의 1', '회의 3999', false])
  expect(await search({ where: vesk })).toEqual([1000, '회의 1', '회의 3997', false])
  expect(await search({ where: 'none' })).toEqual([1000, '회의 3', '회의 3999', false])
  // One more day on each side, for other time zones.
  expect(await search({ first: dayOf(300), end: dayOf(302) })).toEqual([2, '회의 299', '회의 301', false])
  expect(await search({ first: dayOf(3900) })).toEqual([51, '회의 3899', '회의 3999', false])
})
