import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CalendarStatus } from '#shared/records/calendar.ts'
import { memoryKv } from '../schedule/testing.ts'
import type { RemoteCalendar, ServerCalendarStatus } from './remote-calendar.ts'
import { CalendarRoute } from './route.ts'
import { type ServerCalendarDeps, ServerCalendarManager, UPLOAD_REQUIRED } from './server-manager.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function openManager({ canUpload = true, device = 'connected' as CalendarStatus['state'] } = {}) {
  const status: ServerCalendarStatus = { enabled: false, state: 'not-connected', pending: 0 }
  const calls: string[] = []
  const called = <Result>(name: string, result: Result) => {
    calls.push(name)
    return result
  }
  const remote = {
    status: async () => ({ ...status }),
    connect: async (_zone, _migration, eventsAccess) =>
      called(eventsAccess ? 'connect with events' : 'connect', {
        url: 'https://accounts.google.com/o/oauth2/v2/auth?state=s',
      }),
    cancelConnect: async () => called('cancel', undefined),
    prepareActivation: async () => called('prepare', { ...status }),
    activate: async () => called('activate', Object.assign(status, { enabled: true, state: 'connected' })),
  } as Partial<RemoteCalendar> as RemoteCalendar
  const legacy = {
    status: () => ({ state: device }),
    migrationAccess: async () => ({ legacyAccessToken: 'token', ledgerId: null, planId: null }),
  } as ServerCalendarDeps['legacy']
  const kv = memoryKv()
  const route = new CalendarRoute({ remote, kv, origin: 'https://api.example.com' })
  const deps = { remote, route, legacy, kv, canUpload, mappings: async () => [], openUrl: async () => {} }
  const manager = new ServerCalendarManager(deps)
  const cancel = new AbortController()
  /** Connects, runs `happen` while the consent page is open, and answers the state or the failure. */
  async function connect(happen: () => unknown = () => {}, method: 'connect' | 'connectEvents' = 'connect') {
    const outcome = manager[method](cancel.signal).then(
      ({ state }) => state,
      error => error.message,
    )
    await vi.advanceTimersByTimeAsync(5000)
    await happen()
    await vi.advanceTimersByTimeAsync(180_000)
    return outcome
  }
  const side = () =>
    route
      .run(
        async () => 'device',
        async () => 'server',
      )
      .catch(() => 'paused')
  return { manager, route, remote, kv, status, calls, cancel, connect, side }
}

test.each<[string, (opened: ReturnType<typeof openManager>) => unknown]>([
  ['취소', ({ cancel }) => cancel.abort(new Error('취소'))],
  ['거부됨', ({ status }) => Object.assign(status, { lastError: '거부됨' })],
  ['Google Calendar 연결 시간이 지났습니다. 다시 연결하세요', () => {}],
])(
  'a consent that ends with "%s" is cancelled on the server, and the device goes on',
  async (message, happen) => {
    const opened = openManager()
    expect(await opened.connect(() => happen(opened))).toBe(message)
    expect([opened.calls, await opened.side()]).toEqual([['connect', 'cancel'], 'device'])
  },
)

test.each([
  [{ canUpload: false }, UPLOAD_REQUIRED],
  [{ device: 'no-credentials' }, '최초 서버 Calendar 연결에는 기존 데스크톱 Google 동의 설정이 필요합니다'],
] as const)('with %o the move fails before it changes anything', async (options, message) => {
  const { connect, calls } = openManager(options)
  expect([await connect(), calls]).toEqual([message, []])
})

test('the move waits for running work, and lets no new work start', async () => {
  const { route, status, calls, connect, side } = openManager()
  const work = Promise.withResolvers<void>()
  const outcome = await connect(async () => {
    void route.run(
      () => work.promise,
      async () => {},
    )
    await vi.advanceTimersByTimeAsync(0)
    status.state = 'prepared'
    await vi.advanceTimersByTimeAsync(10_000)
    expect([calls, await side()]).toEqual([['connect'], 'paused'])
    work.resolve()
  })
  expect([outcome, calls, await side()]).toEqual(['connected', ['connect', 'prepare', 'activate'], 'server'])
})

test('a move that waits for running work can be cancelled, and the device continues its work', async () => {
  const { route, status, calls, cancel, connect, side } = openManager()
  const outcome = await connect(async () => {
    void route.run(
      () => new Promise(() => {}),
      async () => {},
    )
    await vi.advanceTimersByTimeAsync(0)
    status.state = 'prepared'
    await vi.advanceTimersByTimeAsync(10_000)
    cancel.abort(new Error('취소'))
    status.state = 'not-connected'
  })
  expect([outcome, calls, await side()]).toEqual(['취소', ['connect', 'cancel'], 'device'])
})

test('a missing status does not stop the user’s sign-in, and the move asks for access to events if there was one', async () => {
  const { remote, kv, status, calls, connect } = openManager()
  await kv.set('google.eventsAccess', 'granted')
  const outcome = await connect(() => {
    vi.spyOn(remote, 'status')
      .mockRejectedValueOnce(new Error('끊김'))
      .mockRejectedValueOnce(new Error('끊김'))
    status.state = 'prepared'
  })
  expect([outcome, calls]).toEqual(['connected', ['connect with events', 'prepare', 'activate']])

  // Later, Google has revoked the server's grant, and the user allows less.
  Object.assign(status, { state: 'not-connected' })
  expect(await connect(() => Object.assign(status, { state: 'connected' }))).toBe('connected')
  expect(calls.at(-1)).toBe('connect')
})

test('after a failed activation the device stays paused, and connecting again needs no consent', async () => {
  const { manager, remote, status, calls, connect, side } = openManager()
  vi.spyOn(remote, 'activate').mockRejectedValueOnce(new Error('끊김'))
  expect(await connect(() => Object.assign(status, { state: 'prepared' }))).toBe('끊김')
  expect([await side(), await manager.status()]).toEqual([
    'server',
    { mode: 'server', state: 'not-connected', timeZone: expect.any(String) },
  ])
  calls.length = 0
  expect([await connect(), calls]).toEqual(['connected', ['prepare', 'activate']])
})

test('access to events on the server counts only with a new grant', async () => {
  const { status, connect } = openManager()
  Object.assign(status, { enabled: true, state: 'connected', eventsAccess: true, grantVersion: '1' })
  expect(await connect(() => {}, 'connectEvents')).toContain('연결 시간이 지났습니다')
  expect(await connect(() => Object.assign(status, { grantVersion: '2' }), 'connectEvents')).toBe('connected')
})
