import { randomUUID } from 'node:crypto'
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, test } from 'vitest'
import type { SearchBatchResult } from '#shared/records/calendar.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { Store } from '../cloud/store.ts'
import type { ConsentChoices } from '../google/google.ts'
import { CALENDAR_SCHEMA } from './schema.ts'
import { ME, openServer, PATIENCE, sessionRow, type TestServer } from './testing.ts'

const WORK = 'work@example.com'
const MARCH = ['2026-03-01T00:00:00+09:00', '2026-04-01T00:00:00+09:00'] as const
const MEETING = {
  title: '회의',
  description: '',
  location: '',
  allDay: true,
  start: '2026-03-02',
  end: '2026-03-03',
}

async function post({ cloud }: TestServer, path: string, body: object, authorization?: string) {
  const headers = { authorization: authorization ?? `Bearer ${cloud.accessToken(ME)}` }
  return (
    await fetch(cloud.config.apiUrl + path, { method: 'POST', headers, body: JSON.stringify(body) })
  ).json()
}

test.each<[ConsentChoices, string]>([
  [{ refuse: true }, 'Google 응답: access_denied'],
  [{ email: WORK }, '기존에 연결한 Google 계정으로 다시 연결하세요'],
  [{ untick: ['calendar.app.created'] }, '권한을 모두 허용하세요'],
  [{ withoutRefreshToken: true }, 'refresh_token'],
])('a consent with %o prepares nothing, and the next one clears its error', async (choices, error) => {
  const { consent, remote } = await openServer()
  expect(await consent(choices)).toMatchObject({
    state: 'not-connected',
    lastError: expect.stringContaining(error),
  })
  await expect(remote.activate()).rejects.toThrow()
  const status = await consent()
  expect([status.state, status.enabled, status.lastError]).toEqual(['prepared', false, undefined])
})

test('a consent can be cancelled until the device has handed over its calendars', async () => {
  const { consent, remote, google, handover } = await openServer()
  const { url } = await remote.connect('Asia/Seoul', { ...handover(), events: [] })
  await remote.cancelConnect(new URL(url).searchParams.get('state')!)
  await expect(google.consent(url)).rejects.toThrow()
  await remote.cancelConnect((await consent()).consentState)
  expect((await remote.status()).state).toBe('not-connected')

  const { consentState } = await consent()
  await expect(remote.prepareActivation([], undefined, google.grant(WORK).access_token)).rejects.toThrow(
    '접근 권한',
  )
  await remote.prepareActivation([], undefined, handover().legacyAccessToken)
  await remote.cancelConnect(consentState)
  expect(await remote.activate()).toMatchObject({ enabled: true, state: 'connected', timeZone: 'Asia/Seoul' })
})

test('plan rules are stored, and a repeated request creates no second one', async () => {
  const server = await openServer()
  const { remote } = server
  await server.move()
  const rule = {
    title: '논문',
    workspaceId: randomUUID(),
    weekdays: [0, 1, 2, 3, 4, 5, 6],
    startTime: '09:00',
    endTime: '10:00',
  }
  const request = { ...rule, requestId: randomUUID() }
  const [id, again] = await Promise.all([1, 2].map(() => post(server, '/calendar/rules', request)))
  expect(again).toBe(id)
  await remote.updateRule(id, { ...rule, endTime: '11:00' })
  expect(await remote.listRules()).toEqual([{ ...rule, id, endTime: '11:00' }])
  const blocks = await remote.listBlocks('2090-01-01T00:00:00+09:00', '2090-01-02T00:00:00+09:00')
  expect(blocks).toMatchObject([{ start: '2090-01-01T09:00:00+09:00', workspaceId: rule.workspaceId }])
  await expect(remote.createRule({ ...rule, startTime: '9시' })).rejects.toThrow()
  await remote.deleteRule(id)
  expect(await remote.listRules()).toEqual([])
})

test('events, series and replies work through the server', async () => {
  const { remote, me, move } = await openServer()
  await move()
  const event = await remote.create(ME, randomUUID(), MEETING)
  const changed = await remote.update(ME, event.id, event.etag, { ...MEETING, title: '면담' })
  await expect(remote.remove(ME, event.id, event.etag)).rejects.toThrow('일정이 다른 곳에서 변경되었습니다')
  expect((await remote.search(ME, { query: '면담' })).entries).toEqual([changed])
  const empty = { ...MEETING, end: MEETING.start }
  await expect(remote.update(ME, event.id, changed.etag, empty)).rejects.toThrow(
    '종료는 시작 이후로 정하세요',
  )
  await remote.remove(ME, event.id, changed.etag)
  await expect(remote.update(ME, event.id, changed.etag, MEETING)).rejects.toThrow('일정이 삭제되었습니다')

  await remote.create(ME, randomUUID(), { ...MEETING, repeat: { frequency: 'DAILY', interval: 1, count: 3 } })
  const second = (await remote.events(ME, ...MARCH))[1]!
  const { master } = await remote.series(ME, second.id)
  const cut = {
    scope: 'following',
    requestId: randomUUID(),
    masterId: master.id,
    masterEtag: master.etag,
    input: null,
  } as const
  expect(await remote.changeSeries(ME, second.id, second.etag, cut)).toBeNull()
  expect(me.instances(ME, ...MARCH)).toHaveLength(1)

  const days = { start: { date: '2026-03-09' }, end: { date: '2026-03-10' } }
  const invitation = me.insert(ME, { ...days, organizer: { email: WORK }, attendees: [{ email: ME }] })
  await remote.respond(ME, invitation.id!, invitation.etag!, { status: 'accepted' })
  expect(me.event(ME, invitation.id!).attendees).toMatchObject([{ responseStatus: 'accepted' }])
})

test('a second account is kept across a restart, and a batch search covers both', async () => {
  const { remote, google, move, restart } = await openServer()
  await move()
  const { url, id, grantVersion } = await remote.beginAccount()
  await google.consent(url, { email: WORK })
  await expect.poll(() => remote.accounts(), PATIENCE).toHaveLength(2)
  await restart()
  expect(await remote.accounts()).toMatchObject([
    { id: 'primary', email: ME },
    { id, grantVersion, email: WORK, connected: true, eventsAccess: true },
  ])
  const calendarId = (await remote.calendars(id))[0]!.id
  await remote.create(calendarId, randomUUID(), MEETING)

  const results: SearchBatchResult[] = []
  const search = (...ids: string[]) =>
    remote.searchBatch(
      ids.map(calendarId => ({ calendarId })),
      { query: '회의' },
      result => results.push(result),
      new AbortController().signal,
    )
  await search('gone@example.com', calendarId)
  await expect(search(ME, ME)).rejects.toThrow('중복된 캘린더입니다')
  expect(results).toMatchObject([
    { error: expect.any(String) },
    { calendarId, page: { entries: [{ title: '회의' }] } },
  ])
  await remote.removeAccount(id)
  await expect(remote.calendars(id)).rejects.toThrow()
})

test('only the owner can read the grants; deleting the account deletes them and keeps the events', async () => {
  const server = await openServer()
  server.cloud.changeRows(ME, 'sessions', [sessionRow()])
  await server.move()
  if (process.platform !== 'win32') {
    for (const file of readdirSync(server.folder))
      expect(statSync(join(server.folder, file)).mode & 0o077).toBe(0)
  }
  const { receipt } = await post(server, '/account/deletion/prepare', { confirm: '계정 삭제' })
  expect(await post(server, '/account/deletion/commit', {}, `Deletion ${receipt}`)).toEqual({
    state: 'deleted',
  })
  await expect(server.remote.status()).rejects.toThrow('삭제가 시작된 계정입니다')

  const db = new Database(join(server.folder, 'cloud.sqlite'), { readonly: true })
  const left = db.prepare('SELECT key FROM calendar_settings UNION SELECT id FROM calendar_changes').all()
  db.close()
  expect([left, server.ledger().length]).toEqual([[], 1])
})

test('old titles that an earlier version has stored are deleted, and no more are stored', () => {
  const store = new Store(folderForTest())
  store.exec(`
    CREATE TABLE calendar_former (shown TEXT);
    CREATE TRIGGER items_calendar_former AFTER UPDATE ON items BEGIN
      INSERT INTO calendar_former VALUES (old.title);
    END;`)
  store.exec(CALENDAR_SCHEMA)
  expect(store.all("SELECT name FROM sqlite_master WHERE name LIKE '%calendar_former%'")).toEqual([])
  store.close()
})
