import { setImmediate as settle } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { memoryKv } from '../schedule/testing.ts'
import type { ServerCalendarStatus } from './remote-calendar.ts'
import { CalendarRoute, LocalCalendarPaused, selectCalendarServer } from './route.ts'

const ORIGIN = 'https://api.example.com'
const LOCAL: ServerCalendarStatus = { enabled: false, state: 'not-connected', pending: 0 }
const PREPARED: ServerCalendarStatus = { ...LOCAL, state: 'prepared' }
const MOVED: ServerCalendarStatus = { ...LOCAL, enabled: true, state: 'connected' }

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

function openRoute(kv = memoryKv()) {
  const server = { status: async (): Promise<ServerCalendarStatus> => LOCAL }
  /** The time zone sent with each request for the status. */
  const asked: (string | undefined)[] = []
  const remote = {
    status(_signal?: AbortSignal, timeZone?: string) {
      asked.push(timeZone)
      return server.status()
    },
  }
  const route = new CalendarRoute({ remote, kv, origin: ORIGIN })
  const side = () =>
    route
      .run(
        async () => 'device',
        async () => 'server',
      )
      .catch(error => (error instanceof LocalCalendarPaused ? 'paused' : error))
  const answers = (status: unknown) => {
    server.status = () =>
      status instanceof Error ? Promise.reject(status) : Promise.resolve(status as never)
  }
  /** The side that handles a call after this answer of the server. */
  const sideAfter = (status: unknown) => {
    vi.setSystemTime(Date.now() + 10_000)
    answers(status)
    return side()
  }
  return { route, kv, sideAfter, answers, asked }
}

test('the device works only while the server says that it may', async () => {
  const { route, sideAfter } = openRoute()
  const sides = []
  for (const status of [LOCAL, {}, null, PREPARED, LOCAL, new Error('offline')])
    sides.push(await sideAfter(status))
  expect(sides).toEqual(['device', 'paused', 'paused', 'paused', 'device', 'paused'])
  expect(
    await route.runLocal(
      async () => 'ran',
      async () => 'deferred',
    ),
  ).toBe('deferred')
})

test('after a move on another device, the server stays in charge, whatever is configured or answered later', async () => {
  const { kv, sideAfter } = openRoute()
  expect(await selectCalendarServer(kv, null)).toBeNull()
  expect(await sideAfter(MOVED)).toBe('server')
  expect(await openRoute(kv).sideAfter(LOCAL)).toBe('server')
  expect(await selectCalendarServer(kv, 'https://other.example.com')).toBe(ORIGIN)
})

test('when a move begins, a sweep ends before its next record, and no other starts until the move has ended', async () => {
  const { route, sideAfter } = openRoute()
  await sideAfter(LOCAL)
  const first = Promise.withResolvers<void>()
  const written: string[] = []
  const write = (name: string, done = Promise.resolve()) =>
    route.turn(async () => {
      await done
      written.push(name)
    })
  const sweep = (name: string) =>
    route.runLocal(
      async () => {
        await write(`${name} 1`, first.promise)
        await write(`${name} 2`)
        return 'complete'
      },
      async () => 'deferred',
    )
  const running = sweep('a')
  await settle()
  await route.whileConnecting(async () => {
    expect(await sweep('b')).toBe('deferred')
    const drained = route.drain()
    first.resolve()
    await drained
  })
  expect([await running, written]).toEqual(['deferred', ['a 1']])
  expect(await sweep('c')).toBe('complete')
})

test('a device that slept during a sweep asks the server again before the next record', async () => {
  const { route, sideAfter, answers } = openRoute()
  await sideAfter(LOCAL)
  const write = () => route.turn(async () => 'written')
  answers(MOVED)
  vi.advanceTimersByTime(59_000)
  expect(await write()).toBe('written')
  vi.advanceTimersByTime(2000)
  await expect(write()).rejects.toThrow(LocalCalendarPaused)
})

test('calls at almost the same time need one answer', async () => {
  const { route, sideAfter, asked } = openRoute()
  await sideAfter(LOCAL)
  for (let call = 0; call < 5; call++)
    await route.run(
      async () => {},
      async () => {},
    )
  expect(asked).toHaveLength(1)
})

test('after the move, calls at almost the same time share a request, which sends the zone after each start and change', async () => {
  const { route, kv, sideAfter, asked } = openRoute()
  await sideAfter(MOVED)
  asked.length = 0
  vi.stubEnv('TZ', 'Europe/Berlin')
  await Promise.all([route.refresh(), route.refresh(), route.refresh()])
  await route.refresh()
  const restarted = openRoute(kv)
  for (let time = 0; time < 2; time++) await restarted.route.refresh()
  vi.unstubAllEnvs()
  expect([asked, restarted.asked]).toEqual(Array(2).fill(['Europe/Berlin', undefined]))
})

test('the fence waits for running work, and an outdated status that arrives meanwhile lets none start', async () => {
  const { route, kv, sideAfter } = openRoute()
  const work = Promise.withResolvers<string>()
  const running = route
    .run(
      () => work.promise,
      async () => 'server',
    )
    .catch(() => 'failed')
  await settle()
  const fenced = sideAfter(MOVED)
  await settle()
  expect(await sideAfter(LOCAL)).toBe('paused')
  expect(await kv.get('calendarServerOrigin')).toBeNull()
  work.reject(new Error('Google is away'))
  expect([await running, await fenced]).toEqual(['failed', 'server'])
})
