import { expect, test } from 'vitest'
import { endTimeFrom, endWithSameLength } from './length.ts'

const SEOUL = 'Asia/Seoul'

test.each([
  ['a lunch is moved', '2026-03-12T12:00', '2026-03-12T13:00', '2026-03-12T11:30', '2026-03-12T12:30'],
  ['a day earlier', '2026-03-17T14:00', '2026-03-17T16:00', '2026-03-16T14:00', '2026-03-16T16:00'],
  ['past midnight', '2026-03-12T22:00', '2026-03-12T23:30', '2026-03-12T23:00', '2026-03-13T00:30'],
  ['days', '2026-03-12', '2026-03-14', '2026-03-30', '2026-04-01'],
  ['one day', '2026-03-12', '2026-03-12', '2026-03-10', '2026-03-10'],
  ['the end was set first', '2026-03-12T14:00', '2026-03-12T11:00', '2026-03-12T10:00', '2026-03-12T11:00'],
  ['the last day was set first', '2026-03-12', '2026-03-10', '2026-03-09', '2026-03-10'],
  ['without an end', '2026-03-12T14:00', '', '2026-03-12T10:00', ''],
  ['an emptied day got a time', '2026-03-12', '2026-03-12T09:30', '2026-03-12T08:00', '2026-03-12T09:30'],
  ['an emptied time became a day', '2026-03-12T14:00', '2026-03-13', '2026-03-12', '2026-03-13'],
])('the end follows the start: %s', (_, start, end, moved, followed) => {
  expect(endWithSameLength({ start, end }, moved, SEOUL)).toBe(followed)
})

test('an hour stays an hour on the day on which clocks go forward', () => {
  const before = { start: '2026-03-07T01:30', end: '2026-03-07T02:30' }
  expect(endWithSameLength(before, '2026-03-08T01:30', 'America/New_York')).toBe('2026-03-08T03:30')
})

test.each([
  ['14:00', '16:00', '15:00', '16:00'],
  ['14:00', '15:00', '09:00', '15:00'],
  ['14:00', '15:00', '15:00', '16:00'],
  ['14:00', '15:00', '16:00', '17:00'],
  ['14:00', '15:00', '23:30', '00:30'],
  ['22:00', '01:30', '23:00', '01:30'],
  ['14:00', '11:00', '10:00', '11:00'],
])('a task from %s to %s that is set to %s ends at %s', (start, end, startTime, expected) => {
  expect(endTimeFrom({ start, end }, startTime)).toBe(expected)
})
