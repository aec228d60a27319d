import { beforeEach, expect, test, vi } from 'vitest'
import { GoogleCalendarClient } from '#main/calendar/ledger/google-calendar-client.ts'
import { GooglePlanClient } from '#main/calendar/plan/google-plan-client.ts'
import { memoryKv } from '#main/calendar/schedule/testing.ts'
import type { PlannerTable } from '../cloud/schema.ts'
import type { Row } from '../cloud/store.ts'
import { googleError } from '../google/errors.ts'
import { startGoogle } from '../google/google.ts'
import { ME, openServer, PATIENCE, sessionRow, type TestServer, taskRow, timeboxRow } from './testing.ts'

const WRITE = /^(POST|PATCH|DELETE) .*\/events/
const DELETED = { deleted_at: '2026-03-05T00:00:00.000Z' }
const TRASHED = { status: 'discarded' }
const RESTORED = { status: 'completed' }

let server: TestServer

beforeEach(async () => {
  server = await openServer()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

function put<Given extends Row & { id: string }>(table: PlannerTable, row: Given): Given {
  server.cloud.changeRows(ME, table, [row])
  return row
}

async function upload(table: PlannerTable, row: Row & { id: string }): Promise<{ id: string }> {
  put(table, row)
  await server.settled()
  return { id: row.id }
}

/** The clients with which a device wrote events before the move. */
async function deviceClients() {
  const { access_token } = server.google.grant(ME)
  const deps = { auth: { accessToken: async () => access_token }, kv: memoryKv(), fetch: server.google.fetch }
  const ledger = new GoogleCalendarClient(deps)
  const calendarId = await ledger.ensureCalendar()
  const writeSession = ({ id, started_at, stopped_at }: ReturnType<typeof sessionRow>, title = '논문') =>
    ledger.createEvent(calendarId, {
      sessionId: id,
      title,
      description: '',
      start: started_at,
      end: stopped_at,
    })
  return { calendarId, writeSession, plan: new GooglePlanClient({ ...deps, timeZone: () => 'Asia/Seoul' }) }
}

const titles = (events: { summary?: string | null }[]) => events.map(event => event.summary).sort()

test('a ledger event is updated with its session, and only the changed text is sent', async () => {
  const { me, ledger } = server
  await server.move()
  const session = await upload('sessions', sessionRow({ status: 'active', stopped_at: null }))
  expect(ledger()).toEqual([])
  await upload('sessions', {
    ...session,
    status: 'completed',
    stopped_at: '2026-03-02T00:25:00.000Z',
    log: '서론',
  })
  expect(ledger()).toMatchObject([
    {
      summary: '논문',
      description: '서론',
      end: { dateTime: '2026-03-02T09:25:00+09:00' },
      extendedProperties: { private: { orvanelSessionId: session.id } },
    },
  ])
  const calendarId = me.calendarNamed('오르바넬')!.id
  me.patch(calendarId, ledger()[0]!.id!, { description: '손으로 고침' })
  await upload('sessions', { ...session, workspace_name: '학위 논문' })
  expect(ledger()).toMatchObject([{ summary: '학위 논문', description: '손으로 고침' }])

  await upload('sessions', { ...session, status: 'discarded' })
  expect(ledger()).toEqual([])
  await upload('sessions', { ...session, status: 'completed' })
  me.delete(calendarId, ledger()[0]!.id!)
  await upload('sessions', { ...session, log: '지운 일정은 되살리지 않는다' })
  expect(ledger()).toEqual([])
})

test('the events of a task and its timebox are updated with the task', async () => {
  const { plan } = server
  await server.move()
  const task = await upload('items', taskRow({ start_time: '23:45' }))
  await upload('task_timeboxes', timeboxRow(task.id))
  await upload('items', { ...task, title: '재교' })
  expect(plan().map(({ summary, end }) => `${summary} ${end?.dateTime}`)).toEqual([
    '재교 2026-03-05T00:15:00+09:00',
    '재교 2026-03-02T10:00:00+09:00',
  ])
  const counts = []
  for (const change of [DELETED, { deleted_at: null }, { due_date: null }] as Row[]) {
    await upload('items', { ...task, ...change })
    counts.push(plan().length)
  }
  expect(counts).toEqual([0, 2, 1])
  server.cloud.deleteRow(ME, 'items', task.id)
  await server.settled()
  expect(plan()).toEqual([])
})

test('the move leaves events alone that the device hands over, and doubles none of another device', async () => {
  const { me, ledger, plan } = server
  const device = await deviceClients()
  const [kept, unknown, trashed] = [{}, {}, TRASHED].map(columns =>
    put('sessions', sessionRow(columns as Row)),
  )
  put('sessions', sessionRow({ workspace_name: '안 쓴 것' }))
  const ids: string[] = []
  for (const session of [kept, unknown, trashed]) ids.push(await device.writeSession(session!))
  const task = put('items', taskRow())
  const spec = { workspaceId: null, title: '교정', date: '2026-03-04', startTime: null, endTime: null }
  const taskEventId = await device.plan.createItemEvent({ ...spec, itemId: task.id })
  const edited = { summary: '교정 (3층)', start: { date: '2026-03-06' }, end: { date: '2026-03-07' } }
  me.patch(await device.plan.ensureCalendar(), taskEventId, edited)
  me.patch(device.calendarId, ids[0]!, { description: '회의 메모' })

  await server.move([
    { kind: 'session', id: kept!.id, eventId: ids[0]! },
    { kind: 'session', id: trashed!.id, eventId: ids[2]! },
    { kind: 'item', id: task.id, eventId: taskEventId },
  ])
  expect([titles(ledger()), plan()]).toMatchObject([['논문', '논문', '안 쓴 것'], [edited]])

  void server.google.faults.refuse(WRITE, 503, googleError(503, 'backendError', 'Backend Error'))
  await upload('sessions', { id: kept!.id, workspace_name: '학위 논문' })
  expect(ledger().find(({ id }) => id === ids[0])).toMatchObject({
    summary: '학위 논문',
    description: '회의 메모',
  })
})

test('a task with an invalid time does not keep the others from being written, even if it has an event', async () => {
  const device = await deviceClients()
  const broken = put('items', taskRow())
  await device.plan.createItemEvent({
    itemId: broken.id,
    workspaceId: null,
    title: '교정',
    date: '2026-03-04',
    startTime: null,
    endTime: null,
  })
  put('items', { ...broken, start_time: '25:61' })
  put('items', taskRow({ title: '재교' }))
  server.move().catch(() => {})
  await expect.poll(() => titles(server.plan()), PATIENCE).toEqual(['교정', '재교'])
})

test('a session gets its event back each time it is restored', async () => {
  await server.move()
  const session = await upload('sessions', sessionRow())
  for (const answer of [200, 403, 404, 410, 200] as const) {
    server.google.patchOfDeleted = answer
    await upload('sessions', { ...session, ...TRASHED })
    await upload('sessions', { ...session, ...RESTORED })
    expect(server.ledger()).toHaveLength(1)
  }
})

test.each<[string, Row[], Row, Row, string[]]>([
  ['creation', [TRASHED], RESTORED, {}, ['논문']],
  ['creation, and the session is trashed', [TRASHED], RESTORED, TRASHED, []],
  [
    'rename, which is undone',
    [],
    { workspace_name: '새 이름' },
    { workspace_name: '논문', log: '서론' },
    ['논문'],
  ],
  ['removal, and the session is restored', [], TRASHED, RESTORED, ['논문']],
])('the cloud restarts after the lost answer of a %s', async (_name, before, lost, after, expected) => {
  const { google } = server
  await server.move()
  const session = await upload('sessions', sessionRow())
  for (const change of before) await upload('sessions', { ...session, ...change })
  const dropped = google.faults.dropAnswer(WRITE)
  put('sessions', { ...session, ...lost })
  await dropped
  google.offline = true
  put('sessions', { ...session, origin_device_id: 'device', ...after })
  await server.restart()
  google.offline = false
  await server.settled()
  expect(titles(server.ledger())).toEqual(expected)
})

test('a change that arrives during a write is written next', async () => {
  await server.move()
  const held = server.google.faults.hold(WRITE)
  const { id } = put('items', taskRow())
  const release = await held
  put('items', { id, title: '재교' })
  await server.remote.status()
  release()
  await server.settled()
  expect(titles(server.plan())).toEqual(['재교'])
})

test('an event that Google refuses does not delay the others, and is retried automatically', async () => {
  const { google, remote, ledger } = server
  await server.move()
  const isRefused = (call: { body: Buffer }) => call.body.includes('거절')
  for (let n = 0; n < 50; n++)
    void google.faults.refuse(isRefused, 400, googleError(400, 'invalid', 'Invalid'))
  server.cloud.changeRows(ME, 'sessions', [sessionRow(), sessionRow({ log: '거절' }), sessionRow()])
  await expect.poll(async () => (await remote.status()).pending, PATIENCE).toBe(1)
  expect(ledger()).toHaveLength(2)
  google.faults.clear()
  await server.settled()
})

test('an upload causes requests only for its own rows, however many events there are', async () => {
  const tasks = Array.from({ length: 50 }, () => taskRow())
  server.cloud.changeRows(ME, 'items', tasks)
  put('sessions', sessionRow())
  await server.move()
  await server.restart()
  server.sent()
  await upload('items', { id: tasks[0]!.id, done: 1, body: '본문' })
  await upload('items', taskRow({ kind: 'note' }))
  await upload('items', { id: tasks[1]!.id, title: '재교' })
  await upload('sessions', sessionRow())
  expect(server.sent()).toEqual(['PATCH', 'GET', 'POST'])
})

test('after a revoked grant or a deleted calendar, connecting again restores everything', async () => {
  const { google, me, remote } = server
  await server.move()
  await upload('sessions', sessionRow())
  me.deleteCalendar(me.calendarNamed('오르바넬')!.id)
  google.revoke(ME)
  put('sessions', sessionRow())
  await expect
    .poll(() => remote.status(), PATIENCE)
    .toMatchObject({ enabled: true, state: 'not-connected', pending: 1 })
  await expect(remote.listRules()).rejects.toThrow('Google 일정 접근 권한을 다시 연결하세요')
  await server.consent()
  await server.settled()
  expect(server.ledger()).toHaveLength(1)
})

test('another Google needs a new consent and then gets all events; the first one is brought up to date later', async () => {
  const { remote } = server
  await server.move()
  await upload('sessions', sessionRow({ workspace_name: '남는 것' }))
  const purged = await upload('sessions', sessionRow())

  await using other = await startGoogle()
  // The server identifies a Google by its OAuth client, and every stand-in has the same one.
  const rename = (text: string) => text.replace('other-client', other.client.clientId)
  const realFetch = fetch
  using _ = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((address, init) =>
      realFetch(address, typeof init?.body === 'string' ? { ...init, body: rename(init.body) } : init),
    )
  await server.restart({ origin: other.origin, client: { ...other.client, clientId: 'other-client' } })
  expect(await remote.status()).toEqual({ enabled: true, state: 'not-connected', pending: 2 })
  await other.consent(rename((await remote.connect('Asia/Seoul')).url), { email: 'real@example.com' })
  await server.settled()
  server.cloud.deleteRow(ME, 'sessions', purged.id)
  await upload('sessions', sessionRow({ workspace_name: '새것' }))
  const real = other.account('real@example.com')
  expect(titles(real.events(real.calendarNamed('오르바넬')!.id))).toEqual(['남는 것', '새것'])

  await server.restart()
  await server.settled()
  expect(titles(server.ledger())).toEqual(['남는 것', '새것'])
})
