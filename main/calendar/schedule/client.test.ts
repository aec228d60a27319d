import { expect, test } from 'vitest'
import { KV_CALENDAR_ID, KV_PLAN_CALENDAR_ID } from '../google/app-calendar.ts'
import { connected, googleHour, invitation, MARCH, ME } from './testing.ts'

test('calendars are listed over all pages, writable only where the role allows and never the ledger', async () => {
  const { google, me, kv, client } = await connected()
  for (const accessRole of ['writer', 'writerWithoutPrivateAccess', 'reader', 'freeBusyReader'] as const) {
    me.addCalendar({ summary: accessRole, accessRole })
  }
  await kv.set(KV_CALENDAR_ID, me.addCalendar({ summary: '기록' }).id)
  await kv.set(KV_PLAN_CALENDAR_ID, me.addCalendar({ summary: '계획', summaryOverride: '내 계획' }).id)
  google.pages = { size: 2, emptyFirst: true }

  const listed = (await client.calendars()).filter(calendar => !calendar.primary)
  expect(listed.map(({ title, kind, writable }) => `${title} ${kind} ${writable}`).sort()).toEqual([
    'reader calendar false',
    'writer calendar true',
    'writerWithoutPrivateAccess calendar false',
    '기록 ledger false',
    '내 계획 plan true',
  ])
})

test('the app’s own calendars are shown by default, even before this device has stored their ids', async () => {
  const { me, client } = await connected()
  for (const summary of ['오르바넬', '오르바넬 계획']) me.addCalendar({ summary, selected: false })
  me.addCalendar({ summary: '오르바넬 계획', accessRole: 'reader', selected: false })
  const listed = (await client.calendars()).filter(calendar => !calendar.primary)
  expect(listed.map(({ kind, selected }) => [kind, selected]).sort()).toEqual([
    ['calendar', false],
    ['ledger', true],
    ['plan', true],
  ])
})

test('events are read over all pages, and say what the user may do with them', async () => {
  const { google, me, march } = await connected()
  const events = {
    own: {},
    hosted: { attendees: [{ email: 'mina@example.com' }] },
    invited: invitation,
    locked: { ...invitation, locked: true },
    away: { eventType: 'outOfOffice' },
    projected: { extendedProperties: { private: { orvanelItemId: 'task' } } },
    '': {},
  }
  for (const [index, [summary, fields]] of Object.entries(events).entries()) {
    me.insert(ME, { summary, ...googleHour(index + 1), ...fields })
  }
  google.pages = { size: 3, emptyFirst: true }

  expect((await march()).map(({ title, readOnly, canRespond }) => [title, readOnly, canRespond])).toEqual([
    ['own', false, false],
    ['hosted', false, false],
    ['invited', true, true],
    ['locked', true, false],
    ['away', true, false],
    ['projected', true, false],
    ['제목 없는 일정', false, false],
  ])
})

test('an event refers to a session, task or vesk only in the app’s own calendars', async () => {
  const { me, kv, march } = await connected()
  const [ledger, plan] = ['기록', '계획'].map(summary => me.addCalendar({ summary }).id) as [string, string]
  await kv.set(KV_CALENDAR_ID, ledger)
  await kv.set(KV_PLAN_CALENDAR_ID, plan)
  const ids = { orvanelSessionId: 's', orvanelItemId: 'i', orvanelTaskId: 't', orvanelWorkspaceId: 'w' }
  const linksIn = async (calendar: string) => {
    me.insert(calendar, { ...googleHour(2), extendedProperties: { private: ids } })
    return (await march(calendar)).flatMap(entry => [entry.sessionId, entry.itemId, entry.workspaceId])
  }
  expect(await linksIn(ledger)).toEqual(['s', null, null])
  expect(await linksIn(plan)).toEqual([undefined, 't', 'w'])
  expect(await linksIn(ME)).toEqual([undefined, null, null])
})

test('a bad range or search is refused before any request', async () => {
  const { google, client } = await connected()
  const start = '2026-01-01T00:00:00Z'
  const refused: [() => Promise<unknown>, string][] = [
    [() => client.events(ME, start, '2026-02-13T00:00:01Z'), '43일 이내'],
    [() => client.events(ME, start, start), '43일 이내'],
    [() => client.events(ME, start, '2027-01-04T00:00:00Z', '회의'), '367일 이내'],
    [() => client.events(ME, start, '2026-01-02T00:00:00'), '날짜와 시간을'],
    [() => client.events(ME, '2026-02-30T00:00:00Z', MARCH[1]), '날짜와 시간을'],
    [() => client.events('a\nb', ...MARCH), '잘못된 캘린더 식별자'],
    [() => client.search(ME, { query: ' ' }), '잘못된 캘린더 입력'],
    [() => client.search(ME, { query: '가'.repeat(201) }), '잘못된 캘린더 입력'],
    [() => client.search(ME, { query: '회의', start, end: start }), '종료는 시작 이후로'],
  ]
  for (const [call, message] of refused) await expect(call()).rejects.toThrow(message)
  expect(google.requests).toEqual([])

  expect(await client.events(ME, start, '2026-02-13T00:00:00Z')).toEqual([])
  await expect(client.events('other@example.com', ...MARCH)).rejects.toThrow('이 캘린더에 접근할 수 없습니다')
})

test('a calendar that is listed but cannot be read is called inaccessible', async () => {
  const { me, client } = await connected()
  const { id } = me.addCalendar({ summary: '옛 모임', unreadable: true })
  const message = '이 캘린더에 접근할 수 없습니다'
  await expect(client.events(id, ...MARCH)).rejects.toThrow(message)
  await expect(client.search(id, { query: '회의' })).rejects.toThrow(message)
})

test('a search reads one page at a time', async () => {
  const { google, me, client } = await connected()
  for (const [day, summary] of ['주간 회의', '점심', '월간 회의'].entries()) {
    me.insert(ME, { summary, ...googleHour(day + 1) })
  }
  google.pages = { size: 1 }
  const first = await client.search(ME, { query: ' 회의 ' })
  const second = await client.search(ME, { query: ' 회의 ', pageToken: first.nextPageToken })
  expect(first.entries).toMatchObject([{ title: '주간 회의' }])
  expect(second).toEqual({ entries: [expect.objectContaining({ title: '월간 회의' })] })
})
