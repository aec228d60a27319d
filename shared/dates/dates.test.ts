import { afterEach, expect, test } from 'vitest'
import { addDays, clampToMonth, dateKey, mondayOf, spanDays, toDate, weekdayOf } from './date-key.ts'
import { horizonEnd, horizonKey, horizonRung, horizonStart, stepHorizon, weekKey } from './horizon.ts'

const zone = process.env.TZ
afterEach(() => {
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})

test.each([
  ['Asia/Seoul', '2026-09-09'],
  ['America/New_York', '2026-03-08'], // a day of 23 hours
  ['America/New_York', '2026-11-01'], // a day of 25
  ['America/Sao_Paulo', '2017-10-15'], // a day without a midnight
])('in %s, %s is a day like any other', (timeZone, key) => {
  process.env.TZ = timeZone
  expect(dateKey(toDate(key))).toBe(key)
  const lastMoment = new Date(toDate(addDays(key, 1)).getTime() - 1)
  expect(dateKey(lastMoment)).toBe(key)
  expect(weekdayOf(key)).toBe(toDate(key).getDay())
  expect(spanDays(addDays(key, -1), addDays(key, 1))).toBe(2)
})

test('days are carried into months and years, and clamped to short months', () => {
  expect(addDays('2026-12-31', 1)).toBe('2027-01-01')
  expect(addDays('2028-03-01', -1)).toBe('2028-02-29')
  expect(clampToMonth(2026, 1, 31)).toBe('2026-02-28')
  expect(clampToMonth(2028, 1, 31)).toBe('2028-02-29')
  expect(clampToMonth(2026, 12, 31)).toBe('2027-01-31')
  expect(['2026-09-06', '2026-09-07'].map(mondayOf)).toEqual(['2026-08-31', '2026-09-07'])
})

test.each([
  ['2027-01-01', '2026-W53'],
  ['2024-12-30', '2025-W01'],
  ['2021-01-03', '2020-W53'],
  ['2026-01-01', '2026-W01'],
  ['2026-09-09', '2026-W37'],
])('%s lies in %s', (day, week) => {
  expect(weekKey(day)).toBe(week)
  expect(horizonStart(week) <= day && day <= horizonEnd(week)).toBe(true)
})

test.each([
  ['2026-W36', 'week', '2026-08-31', '2026-09-06', '2026-W37', '2026-W35'],
  ['2026-W53', 'week', '2026-12-28', '2027-01-03', '2027-W01', '2026-W52'],
  ['2026-W01', 'week', '2025-12-29', '2026-01-04', '2026-W02', '2025-W52'],
  ['2025-W53', 'week', '2025-12-29', '2026-01-04', '2026-W02', '2025-W52'], // a week that 2025 hasn't
  ['2028-02', 'month', '2028-02-01', '2028-02-29', '2028-03', '2028-01'],
  ['2026-12', 'month', '2026-12-01', '2026-12-31', '2027-01', '2026-11'],
  ['2026', 'year', '2026-01-01', '2026-12-31', '2027', '2025'],
])('%s is a %s from %s to %s', (key, rung, start, end, next, previous) => {
  expect(horizonRung(key)).toBe(rung)
  expect([horizonStart(key), horizonEnd(key)]).toEqual([start, end])
  expect([stepHorizon(key, 1), stepHorizon(key, -1)]).toEqual([next, previous])
  expect(horizonKey(rung as 'week', start)).toBe(stepHorizon(key, 0))
})

test('no other text is a horizon', () => {
  const texts = ['2026-13', '2026-00', '2026-W00', '2026-W54', '2026-9', '26', '2026-09-09', '2026\n', '']
  expect(texts.map(horizonRung)).toEqual(texts.map(() => null))
})
