import { expect, test, vi } from 'vitest'
import { account, calendarWorld, event, march, settle, source } from '#tests/support/calendar-page.ts'
import { task } from '#tests/support/records.ts'
import { hasMoreResults } from '../model/search.ts'
import type { CalendarState } from '../model/state.ts'
import { highlightText, searchEntries, snippetOf } from './search-entries.ts'

const meetings = (count: number, calendarId = 'own') =>
  Array.from({ length: count }, (_, at) => event(`회의 ${calendarId} ${at}`, { calendarId }))

async function searching(contents: Parameters<typeof calendarWorld>[0]) {
  const world = calendarWorld(contents)
  const page = await world.open()
  page.model.toggleSearch()
  async function type(form: Partial<CalendarState>, pause = 300): Promise<void> {
    page.model.set(form)
    await settle()
    vi.advanceTimersByTime(pause)
    await settle()
  }
  return { ...world, ...page, type }
}

test('the search starts after a pause in typing, but not during IME composition, and emptying the field clears it at once', async () => {
  const { type, asked, titles, model } = await searching({ events: meetings(1) })
  await type({ searchText: '회' }, 299)
  await type({ searchText: '회으', composing: true }, 1000)
  expect(asked('search')).toEqual([])
  await type({ searchText: '회의 ', composing: false, searchStart: '2026-03-12', searchEnd: '2026-03-12' })
  expect(asked('search')).toEqual([
    ['own', { query: '회의', start: march(12, '00:00'), end: march(13, '00:00') }],
  ])

  await type({ searchEnd: '2026-03-11' })
  expect([titles().length, model.state.error]).toEqual([
    1,
    '검색어를 입력하고 종료일을 시작일 이후로 정하세요',
  ])
  await type({ searchText: ' ' }, 0)
  expect(titles()).toEqual([])
})

test('results appear calendar by calendar, and those of an earlier query are ignored', async () => {
  const { type, hold, titles, asked } = await searching({
    sources: [source('own'), source('team')],
    events: [...meetings(1), ...meetings(1, 'team'), event('치과')],
  })
  const answerTeam = hold('search', 'team')
  await type({ searchText: '회의' })
  expect(titles()).toEqual(['회의 own 0'])
  await type({ searchText: '치과' })
  await answerTeam()
  expect([titles(), asked('cancelSearch').length]).toEqual([['치과'], 1])
})

test('a page that failed is read again by the next request, and a refresh reads as many pages as were shown', async () => {
  const { type, refuse, titles, model } = await searching({
    accounts: [account('primary'), account('work')],
    sources: [source('own'), source('team', { accountId: 'work' })],
    events: [...meetings(7), ...meetings(3, 'team')],
  })
  const standing = () => [titles().length, hasMoreResults(model.state), model.state.calendarErrors]
  await type({ searchText: '회의' })
  expect(standing()).toEqual([4, true, {}])
  refuse('search', 'no answer', 'team')
  await model.search.moreResults()
  expect(standing()).toEqual([6, true, { team: 'no answer' }])
  await model.search.moreResults()
  expect(standing()).toEqual([9, true, {}])

  model.refresh()
  await settle()
  expect(standing()).toEqual([9, true, {}])
  await model.search.moreResults()
  expect(standing()).toEqual([10, false, {}])
})

test('if a calendar fails, the results of the others are shown; an invalid date shows an error until it is corrected', async () => {
  const { type, refuse, titles, model } = await searching({
    sources: [source('own'), source('gone')],
    events: meetings(1),
  })
  refuse('search', 'Not Found', 'gone')
  await type({ searchText: '회의' })
  expect(titles()).toEqual(['회의 own 0'])
  expect([model.state.accountErrors, model.state.calendarErrors]).toEqual([{}, { gone: 'Not Found' }])

  await type({ searchStart: '2026-03-12', searchEnd: '2026-03-01' })
  expect(model.state.error).toContain('종료일')
  await type({ searchStart: '', searchEnd: '' })
  expect(model.state.error).toBeNull()
})

test('an account whose calendars all fail is checked once, however many pages the others have', async () => {
  const { type, refuse, asked, model } = await searching({
    accounts: [account('primary'), account('work')],
    sources: [source('own'), source('team', { accountId: 'work' }), source('club', { accountId: 'work' })],
    events: meetings(6),
  })
  await type({ searchText: '회의' })
  await model.search.moreResults()
  await model.search.moreResults()
  const before = asked('events').length
  for (const calendar of ['team', 'club']) refuse('search', 'no answer', calendar)
  refuse('events', 'no answer')
  model.refresh()
  await settle()
  expect([asked('events').length - before, model.state.accountErrors]).toEqual([1, { work: 'no answer' }])
})

test('a search is in progress until its tasks are read too, and hidden tasks are not searched', async () => {
  const { type, hold, asked, model } = await searching({})
  const answerTasks = hold('tasks')
  await type({ searchText: '회의' })
  expect([model.state.loading, model.taskLayer.isSearching]).toEqual([false, true])
  await answerTasks()
  expect(model.taskLayer.isSearching).toBe(false)

  await type({ showTasks: false, searchText: '치과' })
  expect([asked('search').length, model.taskLayer.isSearching]).toEqual([2, false])
  expect(asked('tasks')).not.toContainEqual([expect.objectContaining({ query: '치과' })])
})

test('tasks are found a page at a time, also where no calendar has another page, and those shown come back', async () => {
  const tasks = Array.from({ length: 5 }, (_, at) => task({ title: `회의 ${at}`, dueDate: '2026-03-12' }))
  const { type, titles, model } = await searching({ tasks, events: meetings(1) })
  const standing = () => [titles().length, hasMoreResults(model.state)]
  await type({ searchText: '회의' })
  expect(standing()).toEqual([3, true])
  await model.search.moreResults()
  await settle()
  expect(standing()).toEqual([5, true])

  for (let closedAndOpened = 0; closedAndOpened < 2; closedAndOpened++) {
    model.toggleSearch()
    await settle()
  }
  expect(standing()).toEqual([5, true])
  await model.search.moreResults()
  await settle()
  expect(standing()).toEqual([6, false])
})

test('a task found by its text is still a result after its time was changed', async () => {
  const found = task({ title: '보고서', body: '회의 준비', dueDate: '2026-03-12' })
  const { type, model } = await searching({ tasks: [found] })
  await type({ searchText: '회의' })
  model.editor.selectEntry(model.entries[0]!)
  await settle()
  model.editor.edit({ start: '2026-03-13', end: '2026-03-13' })
  await model.writer.save()
  expect(searchEntries(model.entries, '회의')).toMatchObject([{ title: '보고서', start: '2026-03-13' }])
})

test('results have every word in title, notes or location, ignoring case, and are sorted by time', () => {
  const entries = [
    event('Cover', { location: '3층' }),
    event('표지', { description: 'cover, 3층', allDay: true, start: '2026-03-12', end: '2026-03-13' }),
    event('cover only'),
    event('cover 3층 later', { start: march(13, '00:00'), end: march(13, '01:00') }),
  ]
  expect(searchEntries(entries, 'COVER 3층', undefined, '2026-03-13', 'UTC').map(({ id }) => id)).toEqual([
    '표지',
    'Cover',
  ])
})

test('the query isn’t read as a regular expression, and a snippet begins shortly before the first match', () => {
  const marked = (text: string, query: string) =>
    highlightText(text, query)
      .map(piece => (piece.marked ? `[${piece.text}]` : piece.text))
      .join('')
  expect([marked('ABc', 'ab abc'), marked('c++ (1)', 'c++ (1')]).toEqual(['[AB]c', '[c++] [(1])'])
  expect(snippetOf(`${'x'.repeat(119)}\n\n표지${'y'.repeat(200)}`, '표지')).toBe(
    `…${'x'.repeat(49)} 표지${'y'.repeat(108)}…`,
  )
})
