import { expect, test, vi } from 'vitest'
import { inputInstant, localInput } from './wall-clock.ts'

const NEW_YORK = 'America/New_York'

test.each([
  ['2026-03-12T14:00', 'Asia/Seoul', '2026-03-12T05:00:00.000Z'],
  ['2026-01-01T00:00', 'Pacific/Kiritimati', '2025-12-31T10:00:00.000Z'],
  ['2026-06-30T23:45', 'Asia/Kathmandu', '2026-06-30T18:00:00.000Z'],
  ['2025-11-02T01:30', NEW_YORK, '2025-11-02T05:30:00.000Z'],
  ['2025-11-02T02:00', NEW_YORK, '2025-11-02T07:00:00.000Z'],
])('%s in %s is %s, and back', (text, zone, instant) => {
  expect(inputInstant(text, zone)).toBe(instant)
  expect(localInput(instant, zone)).toBe(text)
})

test('a time that the clocks skip exists only when it may move on', () => {
  expect(() => inputInstant('2025-03-09T02:30', NEW_YORK)).toThrow(
    '이 시간대에 존재하지 않는 날짜 또는 시간입니다',
  )
  expect(inputInstant('2025-03-09T02:30', NEW_YORK, true)).toBe('2025-03-09T07:30:00.000Z')
  expect(() => inputInstant('', NEW_YORK, true)).toThrow('이 시간대에 존재하지 않는 날짜 또는 시간입니다')
})

test('a device with an unknown time zone uses UTC, as `Date` does', () => {
  vi.stubEnv('TZ', 'Etc/Unknown')
  expect(localInput('2026-03-12T05:00:00Z')).toBe('2026-03-12T05:00')
})

test('seconds are cut off', () => {
  expect(localInput('2025-01-01T00:00:59.999Z', 'UTC')).toBe('2025-01-01T00:00')
})
