import { setImmediate as settle } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { memoryKv } from '../schedule/testing.ts'
import type { ServerCalendarStatus } from './remote-calendar.ts'
import { CalendarRoute, LocalCalendarPaused, selectCalendarServer } from './route.ts'

const ORIGIN = 'https://api.example.com'
const LOCAL: ServerCalendarStatus = { enabled: false, state: 'not-connected', pending: 0 }
const PREPARED: ServerCalendarStatus = { ...LOCAL, state: 'prepared' }
const MOVED: ServerCalendarStatus = { ...LOCAL, enabled: true, state: 'connected' }

function openRoute(kv = memoryKv()) {
  const server = { status: async (): Promise<ServerCalendarStatus> => LOCAL }
  const route = new CalendarRoute({ remote: server, kv, origin: ORIGIN })
  const side = () =>
    route
      .run(
        async () => 'device',
        async () => 'server',
      )
      .catch(error => (error instanceof LocalCalendarPaused ? 'paused' : error))
  /** The side that a call takes when the server answers this. */
  const sideAfter = (status: unknown) => {
    server.status = () =>
      status instanceof Error ? Promise.reject(status) : Promise.resolve(status as never)
    return side()
  }
  return { route, kv, sideAfter }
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

test('a move made elsewhere holds across restarts, whatever is configured or answered later', async () => {
  const { kv, sideAfter } = openRoute()
  expect(await selectCalendarServer(kv, null)).toBeNull()
  expect(await sideAfter(MOVED)).toBe('server')
  expect(await openRoute(kv).sideAfter(LOCAL)).toBe('server')
  expect(await selectCalendarServer(kv, 'https://other.example.com')).toBe(ORIGIN)
})

test('the fence waits for running work, and a stale status that arrives meanwhile starts none', async () => {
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
