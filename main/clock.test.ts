import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { systemClock } from './clock.ts'

const env = process.env
beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  process.env = env
  vi.unstubAllEnvs()
  vi.useRealTimers()
})

test('a traveller’s day is that of the new time zone, without a restart', () => {
  vi.setSystemTime('2026-03-12T02:00:00Z')
  vi.stubEnv('TZ', 'Asia/Seoul')
  // Stands for the system: Node reads its zone when `TZ` is deleted.
  let zone = 'Asia/Seoul'
  process.env = new Proxy(env, {
    get: (_, name) => (name === 'TZ' ? undefined : env[String(name)]),
    deleteProperty: () => {
      env.TZ = zone
      return true
    },
  })
  expect(systemClock.now().getDate()).toBe(12)

  zone = 'Pacific/Honolulu'
  vi.advanceTimersByTime(60_000)
  expect(systemClock.now().getDate()).toBe(11)
})
