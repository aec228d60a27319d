import { expect, test } from 'vitest'
import type { EventInput, RepeatSpec } from '#shared/records/calendar.ts'
import { dayStart, validCalendarDay } from './days.ts'
import { fromRecurrence, toRecurrence } from './recurrence.ts'
import { repeatDays } from './repeat-days.ts'
import { repeatPreview } from './repeat-preview.ts'
import { repeatRule } from './repeat-rule.ts'

const SEOUL = 'Asia/Seoul'
const every = (frequency: RepeatSpec['frequency'], rest: Partial<RepeatSpec> = {}): RepeatSpec => ({
  frequency,
  interval: 1,
  ...rest,
})
const atNine = (day: string) => ({ start: `${day}T09:00:00+09:00`, allDay: false })

test('only days that exist are days', () => {
  const values = ['2024-02-29', '2025-02-29', '2025-04-31', '2025-13-01', '2025-3-3', null]
  expect(values.filter(validCalendarDay)).toEqual(['2024-02-29'])
})

test.each([
  ['2025-03-03', SEOUL, '2025-03-02T15:00:00.000Z'],
  ['2025-09-07', 'America/Santiago', '2025-09-07T04:00:00.000Z'],
  ['2011-12-30', 'Pacific/Apia', '2011-12-30T10:00:00.000Z'],
])('%s begins in %s at %s', (day, zone, instant) => {
  expect(dayStart(day, zone)).toBe(instant)
})

test.each<[RepeatSpec, string, string]>([
  [every('WEEKLY', { interval: 2, weekdays: [1, 3] }), '2025-03-03', 'WEEKLY;INTERVAL=2;BYDAY=MO,WE'],
  [every('MONTHLY', { count: 5 }), '2025-03-03', 'MONTHLY;INTERVAL=1;BYMONTHDAY=3;COUNT=5'],
  [every('MONTHLY', { monthly: 'weekday' }), '2025-05-29', 'MONTHLY;INTERVAL=1;BYDAY=5TH'],
  [every('MONTHLY', { monthly: 'lastWeekday' }), '2025-03-25', 'MONTHLY;INTERVAL=1;BYDAY=-1TU'],
  [every('YEARLY', { count: 10_000 }), '2024-02-29', 'YEARLY;INTERVAL=1;COUNT=10000'],
  [every('DAILY', { until: '2025-04-30' }), '2025-04-30', 'DAILY;INTERVAL=1;UNTIL=20250430T145959Z'],
])('%j from %s is written and read back', (spec, day, rule) => {
  const lines = toRecurrence(spec, atNine(day), SEOUL)
  expect(lines).toEqual([`RRULE:FREQ=${rule}`])
  expect(fromRecurrence(['EXDATE:20300101T000000Z', ...lines], atNine(day), SEOUL)).toEqual(spec)
})

test('an all-day series ends on a day, and weekdays are written in order, once', () => {
  const spec = every('WEEKLY', { weekdays: [3, 1, 1], until: '2025-04-30' })
  expect(toRecurrence(spec, { start: '2025-03-03', allDay: true }, SEOUL)).toEqual([
    'RRULE:FREQ=WEEKLY;INTERVAL=1;BYDAY=MO,WE;UNTIL=20250430',
  ])
})

test.each<[RepeatSpec, string]>([
  [every('DAILY', { interval: 0 }), '반복 간격과'],
  [every('DAILY', { interval: 1000 }), '반복 간격과'],
  [every('DAILY', { interval: 1.5 }), '반복 간격과'],
  [every('DAILY', { until: '2025-03-17' }), '반복 종료일은'],
  [every('DAILY', { count: 10_001 }), '반복 횟수는'],
  [every('DAILY', { count: 2, until: '2025-04-01' }), '하나만'],
  [every('WEEKLY', { weekdays: [] }), '반복 요일에'],
  [every('WEEKLY', { weekdays: [2, 7] }), '반복 요일에'],
  [every('WEEKLY', { weekdays: [1] }), '반복 요일에'],
  [every('MONTHLY', { monthly: 'other' as 'date' }), '월간 반복'],
  [every('MONTHLY', { monthly: 'lastWeekday' }), '마지막 요일'],
])('%j is refused on the third Tuesday of a month', (spec, message) => {
  expect(() => repeatRule(spec, '2025-03-18')).toThrow(message)
})

test.each([
  ['20250501T000000Z', '2025-05-01'],
  ['20250430T230000Z', '2025-04-30'],
])('UNTIL=%s leaves %s as the last day of a series at 09:00', (until, day) => {
  expect(fromRecurrence([`RRULE:FREQ=DAILY;UNTIL=${until}`], atNine('2025-04-14'), SEOUL)?.until).toBe(day)
})

test.each([
  'DAILY RRULE:FREQ=WEEKLY',
  'HOURLY',
  'MONTHLY;BYDAY=MO;BYSETPOS=2',
  'WEEKLY;INTERVAL=2;BYDAY=MO,SU;WKST=SU',
  'WEEKLY;INTERVAL=2;BYDAY=MO,WE;WKST=WE',
  'DAILY;COUNT=2;COUNT=3',
  'DAILY;COUNT=',
  'DAILY;BYDAY=MO',
  'WEEKLY;BYDAY=1MO',
  'WEEKLY;BYDAY=TU',
  'MONTHLY;BYMONTHDAY=15',
  'MONTHLY;BYDAY=-1MO',
  'YEARLY;BYMONTH=4,5',
  'YEARLY;INTERVAL=2;BYMONTHDAY=14',
  'DAILY;UNTIL=20250501T000000',
])('FREQ=%s has no form here for Monday the 14th', rule => {
  expect(fromRecurrence(`RRULE:FREQ=${rule}`.split(' '), atNine('2025-04-14'), SEOUL)).toBeNull()
})

test.each<[string, RepeatSpec]>([
  ['WEEKLY;WKST=SU;BYDAY=MO,WE', every('WEEKLY', { weekdays: [1, 3] })],
  ['WEEKLY;WKST=SU;INTERVAL=2;BYDAY=MO,WE', every('WEEKLY', { interval: 2, weekdays: [1, 3] })],
  ['WEEKLY;WKST=SU;INTERVAL=2;BYDAY=MO', every('WEEKLY', { interval: 2, weekdays: [1] })],
  ['YEARLY;BYMONTHDAY=14', every('MONTHLY')],
  ['YEARLY;BYMONTHDAY=14;BYMONTH=4', every('YEARLY')],
])('FREQ=%s from Monday the 14th of April is read as %j', (rule, spec) => {
  expect(fromRecurrence([`RRULE:FREQ=${rule}`], atNine('2025-04-14'), SEOUL)).toEqual(spec)
})

test.each<[RepeatSpec, string, string, string, string]>([
  [
    every('MONTHLY', { count: 3 }),
    '2026-01-31',
    '2026-01-01',
    '2027-01-01',
    '2026-01-31 2026-03-31 2026-05-31',
  ],
  [
    every('YEARLY', { count: 3 }),
    '2024-02-29',
    '2024-01-01',
    '2050-01-01',
    '2024-02-29 2028-02-29 2032-02-29',
  ],
  [every('DAILY', { count: 4 }), '2026-03-01', '2026-03-03', '2026-04-01', '2026-03-03 2026-03-04'],
  [
    every('DAILY', { until: '2026-03-02' }),
    '2026-03-01',
    '2026-02-01',
    '2026-04-01',
    '2026-03-01 2026-03-02',
  ],
  [every('DAILY'), '1970-01-01', '2026-03-01', '2026-03-03', '2026-03-01 2026-03-02'],
  [every('DAILY'), '2026-03-01', '2026-03-02', '2026-03-02', ''],
  [
    every('WEEKLY', { interval: 2, weekdays: [0, 3] }),
    '2026-03-04',
    '2026-03-01',
    '2026-03-23',
    '2026-03-04 2026-03-08 2026-03-18 2026-03-22',
  ],
])('%j from %s falls, between %s and %s, on %s', (spec, anchor, first, end, days) => {
  expect(repeatDays(spec, anchor, first, end).join(' ')).toBe(days)
})

test('up to 50,000 days are expanded', () => {
  const daysBefore = (end: string) => repeatDays(every('DAILY'), '2000-01-01', '2000-01-01', end)
  expect(daysBefore('2136-11-23')).toHaveLength(50_000)
  expect(() => daysBefore('9999-01-01')).toThrow('반복 범위가 너무 큽니다')
})

test('a preview moves a start in a clock gap later, and shows what reaches into the range', () => {
  const times = (
    event: Pick<EventInput, 'start' | 'end' | 'allDay' | 'repeat'>,
    first: string,
    end: string,
  ) =>
    repeatPreview({ title: '', description: '', location: '', ...event }, first, end, 'America/New_York').map(
      occurrence => `${occurrence.start} ${occurrence.end}`,
    )
  const night = { start: '2025-03-01T07:30:00Z', end: '2025-03-01T08:30:00Z', allDay: false }
  expect(times({ ...night, repeat: every('DAILY') }, '2025-03-10', '2025-03-11')).toEqual([
    '2025-03-09T07:30:00.000Z 2025-03-09T08:30:00.000Z',
    '2025-03-10T06:30:00.000Z 2025-03-10T07:30:00.000Z',
  ])
  const weekend = { start: '2025-03-01', end: '2025-03-03', allDay: true, repeat: every('WEEKLY') }
  expect(times(weekend, '2025-03-09', '2025-03-15')).toEqual(['2025-03-08 2025-03-10'])
})
