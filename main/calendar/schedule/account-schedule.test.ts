import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import type { SearchBatchResult } from '#shared/records/calendar.ts'
import { AccountSchedule } from './account-schedule.ts'
import { calendarReference, calendarTarget } from './reference.ts'
import { clientOf, connected, googleHour, MARCH, ME, meeting } from './testing.ts'

const WORK = 'work@example.com'
const [work, revoked] = [randomUUID(), randomUUID()]
const workCalendar = `orvanel-account:${work}:work%40example.com`

async function twoAccounts() {
  const world = await connected()
  const clients = { primary: world.client, [work]: clientOf(world.google, WORK) }
  const schedule = new AccountSchedule(id => clients[id] ?? Promise.reject(new Error('다시 연결')))
  const results: SearchBatchResult[] = []
  const searchAll = (references: string[], signal = new AbortController().signal) =>
    schedule.searchBatch(
      references.map(calendarId => ({ calendarId })),
      { query: '회의' },
      result => results.push(result),
      signal,
    )
  return { ...world, schedule, results, searchAll }
}

test('a reference is split into its account and calendar, and a malformed one is refused', () => {
  for (const account of ['primary', work]) {
    expect(calendarTarget(calendarReference(account, 'a:b#c@d'))).toEqual({ account, calendar: 'a:b#c@d' })
  }
  for (const rest of ['primary:a', `${work}:`, `${work}:a:b`, `${work}:%E0`]) {
    expect(() => calendarTarget(`orvanel-account:${rest}`)).toThrow('잘못된 캘린더입니다')
  }
  expect(() => calendarTarget('orvanel-account:../token:a')).toThrow('잘못된 Google 계정 연결입니다')
})

test('a second account’s events are written there and returned with their calendar’s reference', async () => {
  const { google, me, schedule } = await twoAccounts()
  expect(await schedule.calendars(work)).toMatchObject([
    { id: workCalendar, accountId: work, providerId: WORK },
  ])
  const repeat = { frequency: 'DAILY', interval: 1, count: 2 } as const
  const created = await schedule.create(workCalendar, randomUUID(), meeting({ repeat }))
  const entries = await schedule.events(workCalendar, ...MARCH)
  const { master } = await schedule.series(workCalendar, entries[0]!.id)

  expect([created, master, ...entries].map(entry => entry.calendarId)).toEqual(Array(4).fill(workCalendar))
  expect(google.account(WORK).events(WORK)).toHaveLength(1)
  expect(me.events(ME)).toEqual([])
})

test('the calendar list is cached for later reads; calendars hidden in Google start unticked', async () => {
  const { google, me, schedule } = await twoAccounts()
  for (const selected of [true, false]) me.addCalendar({ summary: `${selected}`, selected })
  const sources = await schedule.calendars()
  expect(sources.filter(({ selected }) => !selected).map(({ title }) => title)).toEqual(['false'])
  for (const { id } of sources) await schedule.events(id, ...MARCH)
  expect(google.requests.filter(request => request.path.endsWith('/calendarList'))).toHaveLength(1)
})

test('a failure in a batch search affects only its own calendars', async () => {
  const { google, searchAll, results } = await twoAccounts()
  google.account(WORK).insert(WORK, { summary: '회의', ...googleHour(2) })
  const lost = calendarReference(revoked, 'a')
  await searchAll([lost, 'gone', workCalendar, ME])

  expect(results).toMatchObject([
    { calendarId: lost, error: '다시 연결' },
    { calendarId: 'gone', error: '이 캘린더에 접근할 수 없습니다' },
    { calendarId: ME, page: { entries: [] } },
    { calendarId: workCalendar, page: { entries: [{ title: '회의', calendarId: workCalendar }] } },
  ])
  expect(google.requests.filter(request => request.path.endsWith('/calendarList'))).toHaveLength(2)
})

test('a batch runs three searches at once, and reports nothing after it is cancelled', async () => {
  const { google, me, searchAll, results } = await twoAccounts()
  const calendars = Array.from({ length: 7 }, (_, index) => me.addCalendar({ summary: `${index}` }).id)
  const held = Promise.all([1, 2, 3].map(() => google.faults.hold(/\/events$/)))
  const controller = new AbortController()
  const batch = searchAll([...calendars, workCalendar], controller.signal)
  const waiting = await held
  controller.abort(new Error('취소'))
  for (const goOn of waiting) goOn()

  await expect(batch).rejects.toThrow('취소')
  expect(results).toEqual([])
  expect(google.requests.filter(request => request.path.endsWith('/events'))).toHaveLength(3)
})

test('a batch with too many or repeated targets searches nothing', async () => {
  const { google, searchAll } = await twoAccounts()
  await expect(searchAll(Array.from({ length: 101 }, (_, index) => `${index}`))).rejects.toThrow(
    '잘못된 캘린더 입력',
  )
  await expect(searchAll([ME, workCalendar, ME])).rejects.toThrow('중복된 캘린더입니다')
  expect(google.requests).toEqual([])
})
