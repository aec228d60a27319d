import { expect, test } from 'vitest'
import type { ActivityEntry } from '#shared/records/activity.ts'
import { duration, instant } from './format.ts'
import { observedTime, rangeOf } from './range.ts'

const march = (day: number, hour = 0, minute = 0, second = 0) =>
  new Date(2026, 2, day, hour, minute, second).getTime()

test('a range ends with its last day', () => {
  expect(rangeOf({ from: '2026-03-30', to: '2026-03-31' })).toEqual({ from: march(30), to: march(32) })
})

test.each([
  ['', '2026-03-12'],
  ['2026-03-12', ''],
  ['2026-03-13', '2026-03-12'],
  ['1926-03-12', '2026-03-12'],
])('"%s" to "%s" is no range', (from, to) => {
  expect(rangeOf({ from, to })).toBeNull()
})

test('observed time is the recorded time inside the range, without gaps', () => {
  const entries = [
    { source: 'browser', startedAt: march(12, 23, 50), endedAt: march(13, 1) },
    { source: 'gap', startedAt: march(12, 1), endedAt: march(12, 2) },
    { source: 'native', startedAt: march(11, 23), endedAt: march(12, 1, 0, 42) + 999 },
  ] as ActivityEntry[]
  expect(duration(observedTime(entries, { from: march(12), to: march(13) }))).toBe('70분 42초')
})

test('an instant is shown as on a clock', () =>
  expect(instant(march(12, 9, 5, 3))).toBe('2026. 3. 12. 09:05:03'))
