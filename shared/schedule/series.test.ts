import { expect, test } from 'vitest'
import type { CalendarEntry, RepeatSpec } from '#shared/records/calendar.ts'
import { normalizeGuests, seriesGuests } from './guests.ts'
import { seriesEdit } from './series-edit.ts'
import { seriesInput } from './series-input.ts'

const texts = { title: '회의', description: '', location: '' }
const span = (day: string, from: string, to: string, offset = '+09:00') => ({
  ...texts,
  allDay: false,
  start: `${day}T${from}:00${offset}`,
  end: `${day}T${to}:00${offset}`,
})
const entry = (fields: Partial<CalendarEntry>) =>
  ({ timeZone: 'Asia/Seoul', attendees: [], originalStart: fields.start, ...fields }) as CalendarEntry
const attended = (...names: string[]) =>
  ({ attendees: names.map(name => ({ email: `${name}@a.kr`, organizer: false })) }) as CalendarEntry

test('guests are cleaned, and refused when they are no addresses or too many', () => {
  expect(normalizeGuests([' MINA@A.KR ', 'jun@a.kr', 'mina@a.kr'])).toEqual(['mina@a.kr', 'jun@a.kr'])
  for (const address of ['mina@kr', 'mi na@a.kr', 'a;b@a.kr', 7]) {
    expect(() => normalizeGuests([address])).toThrow('참석자 이메일을 확인하세요')
  }
  expect(() => normalizeGuests(Array(201).fill('mina@a.kr'))).toThrow('최대 200명')
})

test('changing an occurrence’s guests keeps the guests that only the series has', () => {
  const guests = seriesGuests(attended('a', 'b', 'c'), attended('a', 'b'), ['b@a.kr', 'd@a.kr'])
  expect(guests).toEqual(['b@a.kr', 'c@a.kr', 'd@a.kr'])
})

test('the series gets the new times of an occurrence that had been moved alone, across a clock change', () => {
  const master = entry({ ...span('2025-03-03', '09:00', '10:00', '-05:00'), timeZone: 'America/New_York' })
  const movedAlone = entry({ ...span('2025-03-17', '10:00', '11:00', '-04:00'), title: '이번만' })
  const edit = { ...span('2025-03-17', '11:30', '13:00', '-04:00'), title: '이번만', location: '3층' }
  expect(seriesEdit(master, movedAlone, edit)).toMatchObject({
    title: '회의',
    location: '3층',
    start: '2025-03-03T16:30:00.000Z',
    end: '2025-03-03T18:00:00.000Z',
  })
})

const master = entry(span('2026-03-02', '09:00', '10:00'))
const fourth = entry(span('2026-03-11', '09:00', '10:00'))
const mondayAndWednesday: RepeatSpec = { frequency: 'WEEKLY', interval: 1, weekdays: [1, 3] }

test('a new series takes over the remaining occurrences, on their new weekdays', () => {
  const spec = { ...mondayAndWednesday, count: 10 }
  const repeatFrom = (day: string) =>
    seriesInput(master, spec, fourth, span(day, '09:00', '10:00'), false).repeat
  expect(repeatFrom('2026-03-12')).toEqual({ ...spec, weekdays: [2, 4], count: 7 })
  expect(repeatFrom('2026-03-09')).toEqual({ ...spec, weekdays: [6, 1], count: 7 })
})

test('a new time of day rewrites the rule of the whole series only if it has a last day', () => {
  const earlier = span('2026-03-11', '08:00', '09:00')
  const ending = { ...mondayAndWednesday, until: '2026-03-17' }
  expect(seriesInput(master, mondayAndWednesday, fourth, earlier, true).repeat).toBeUndefined()
  expect(seriesInput(master, ending, fourth, earlier, true).repeat).toEqual(ending)
  expect(seriesInput(master, ending, fourth, { ...earlier, repeat: null }, true).repeat).toBeNull()
})
