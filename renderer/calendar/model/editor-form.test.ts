import { expect, test } from 'vitest'
import type { RepeatSpec } from '#shared/records/calendar.ts'
import { event, march } from '#tests/support/calendar-page.ts'
import { calendarRepeatLabel, withEnd, withFrequency } from '../editor/repeat-choices.ts'
import { updatedDraft } from './draft-update.ts'
import {
  addGuests,
  draftTiming,
  durationLabel,
  type EditorState,
  type EventForm,
  editForm,
  formInput,
  newForm,
  repeatAnchor,
  shownRule,
  withAllDay,
} from './editor-form.ts'

const weekly = (...weekdays: number[]): RepeatSpec => ({ frequency: 'WEEKLY', interval: 1, weekdays })
const LAST = { frequency: 'MONTHLY', monthly: 'lastWeekday' } as const

function editing(
  entry = event('a'),
  form: Partial<EventForm> = {},
  more: Partial<EditorState> = {},
): EditorState {
  const opened = { entry, item: null, dirty: true, requestId: 'r', calendarId: 'own' }
  return { ...opened, form: { ...editForm(entry, entry.timeZone), ...form }, ...more }
}

test.each([
  [90, 120, '2026-03-08T01:30', '2026-03-08T03:00'],
  [120, 150, '2026-03-08T03:00', '2026-03-08T03:30'],
  [150, 180, '2026-03-08T03:30', '2026-03-08T04:00'],
  [1410, 1440, '2026-03-08T23:30', '2026-03-09T00:00'],
])('a new event from minute %i to %i of the day on which New York skips an hour', (minute, end, from, to) => {
  expect(newForm(null, { day: '2026-03-08', minute, end }, 'America/New_York')).toMatchObject({
    start: from,
    end: to,
  })
})

test('unedited times are sent as stored, even in the second hour when clocks go back', () => {
  const times = {
    start: '2026-11-01T01:30:20-05:00',
    end: '2026-11-01T02:00:00-05:00',
    timeZone: 'America/New_York',
  }
  expect(formInput(editing(event('a', times), { title: 'b' }), 'Asia/Seoul')).toMatchObject({
    title: 'b',
    ...times,
  })
})

test('an all-day event’s form shows its last day but sends the day after; typed guests are added on saving', () => {
  const day = event('a', { allDay: true, start: '2026-05-03', end: '2026-05-04' })
  const editor = editing(day, {}, { guestInput: ' Min@Example.com , min@example.com' })
  expect(editor.form.end).toBe('2026-05-03')
  expect(formInput(editor, 'UTC')).toMatchObject({ end: '2026-05-04', guests: ['min@example.com'] })
  expect(formInput(editing(day), 'UTC')).not.toHaveProperty('guests')
})

test('on a journey, a day gets a time of the device, and an event with a time keeps its day', () => {
  const [page, timeZone] = ['America/New_York', 'Asia/Seoul']
  const day = event('a', { timeZone, allDay: true, start: '2026-12-31', end: '2027-01-01' })
  const morning = { start: '2026-12-31T09:00:00+09:00', end: '2026-12-31T10:00:00+09:00' }
  const timed = event('a', { timeZone, ...morning })
  const tick = (editor: EditorState, allDay: boolean): EditorState => ({
    ...editor,
    form: { ...editor.form, ...withAllDay(editor.form, allDay) },
  })

  const atNine = { allDay: false, start: '2026-12-31T14:00:00.000Z', end: '2026-12-31T14:30:00.000Z' }
  const given = tick(editing(day), false)
  expect(given.form.start).toBe('2026-12-31T09:00')
  expect(formInput(given, page)).toMatchObject({ ...atNine, timeZone: page })
  // Meanwhile, it was given a time elsewhere.
  expect(formInput(updatedDraft(given, { entry: timed, item: null }, page), page)).toMatchObject(atNine)

  const wholeDay = tick(editing(timed), true)
  expect(formInput(wholeDay, page)).toMatchObject({ allDay: true, start: '2026-12-31', end: '2027-01-01' })
  expect(formInput(tick(wholeDay, false), page)).toMatchObject({ start: morning.start, timeZone })
})

test.each([
  [{ end: '2026-03-12T09:00' }, {}, '종료는 시작 이후로'],
  [{ allDay: true, start: '2026-05-03', end: '2026-05-02' }, {}, '종료는 시작 이후로'],
  [{}, { guestInput: 'min@example' }, '참석자 이메일'],
])('the form %o %o is refused', (form, more, reason) => {
  expect(() => formInput(editing(event('a'), form, more), 'UTC')).toThrow(reason)
})

test.each([
  [{ end: '2026-03-12T10:30' }, '1시간 30분'],
  [{ end: '2026-03-12T11:00' }, '2시간'],
  [{ end: '2026-03-12T08:00' }, ''],
  [{ start: '' }, ''],
  [{ allDay: true, start: '2026-05-03', end: '2026-05-05' }, '3일'],
])('the duration of %o reads "%s"', (form, label) => {
  expect(durationLabel(editing(event('a'), form), 'UTC')).toBe(label)
})

test.each([
  ['all', 23, '2026-03-02'],
  ['all', 24, '2026-03-03'],
  ['following', 23, '2026-03-23'],
] as const)(
  'the occurrence of 23 March of a series begun on the 2nd, "%s", set to the %i, repeats from %s',
  (scope, day, anchor) => {
    const on = (day: number) => event('a', { start: march(day, '09:00'), end: march(day, '10:00') })
    const series = { master: on(2), repeat: null }
    expect(repeatAnchor(editing(on(23), editForm(on(day), 'UTC'), { scope, series }), 'UTC')).toBe(anchor)
  },
)

test.each([
  ['single', [1, 5]],
  ['following', [3, 0]],
  ['all', [3, 0]],
] as const)(
  'a Monday of a Monday and Friday series, moved to Wednesday for "%s", shows the weekdays %j',
  (scope, weekdays) => {
    const on = (day: number) => event('a', { start: march(day, '09:00'), end: march(day, '10:00') })
    const series = { master: on(2), repeat: { frequency: 'WEEKLY' as const, interval: 1, weekdays: [1, 5] } }
    expect(shownRule(editing(on(23), editForm(on(25), 'UTC'), { scope, series }), 'UTC')?.weekdays).toEqual(
      weekdays,
    )
  },
)

test.each<[string, Partial<EditorState>, RepeatSpec, RepeatSpec]>([
  ['every Thursday', {}, weekly(4), weekly(5)],
  ['a day it falls on', {}, weekly(4, 5), weekly(4, 5)],
  ['the last Thursday', {}, { ...weekly(), ...LAST }, { ...weekly(), ...LAST, monthly: 'weekday' }],
  ['a series', { entry: event('a', { recurring: true }) }, weekly(2, 4), weekly(3, 5)],
])('a rule chosen for %s follows the event to Friday', (_, more, repeat, saved) => {
  const form = { start: '2026-03-13T09:00', end: '2026-03-13T10:00', repeat }
  expect(formInput(editing(event('a'), form, { repeatSetFor: '2026-03-12', ...more }), 'UTC').repeat).toEqual(
    saved,
  )
})

test('guests can be pasted from a mail', () => {
  const typed = 'a@b.kr, 민아 <mina@b.kr>; "Kim, Jun" <jun@b.kr>,'
  expect(addGuests([], typed)).toEqual(['a@b.kr', 'mina@b.kr', 'jun@b.kr'])
  expect(() => addGuests([], '민아')).toThrow('참석자 이메일')
})

test.each<[Partial<EventForm>, Partial<EventForm>]>([
  [{}, { start: '2026-03-12T14:00', end: '2026-03-12T15:30' }],
  [
    { start: '2026-03-13', end: '2026-03-14' },
    { start: '2026-03-13T14:00', end: '2026-03-14T15:30' },
  ],
])('an event that was made an all-day one by mistake gets its times back (%o)', (moved, times) => {
  const timed = editing(event('a'), { start: '2026-03-12T14:00', end: '2026-03-12T15:30' }).form
  const wholeDay = { ...timed, ...withAllDay(timed, true), ...moved }
  expect(withAllDay(wholeDay, false, timed)).toEqual({ allDay: false, ...times })
})

test('an event until midnight becomes all-day on its own day only, and gets its times back', () => {
  const times = { start: '2026-03-12T22:00', end: '2026-03-13T00:00' }
  const timed = editing(event('a'), times).form
  const wholeDay = { ...timed, ...withAllDay(timed, true) }
  expect(wholeDay).toMatchObject({ allDay: true, start: '2026-03-12', end: '2026-03-12' })
  expect(withAllDay(wholeDay, false, timed)).toEqual({ allDay: false, ...times })
})

test.each([
  ['all', 3, 17, '2026-03-04'],
  ['all', 3, 18, '2026-03-04'],
  ['all', 5, 17, '2026-03-05'],
  ['all', 5, 18, '2026-03-05'],
  ['following', 3, 18, '2026-03-18'],
] as const)(
  'Wednesday and Thursday, chosen for "%s" in a series on Tuesdays and Thursdays from the %i, with the 17th set to the %i, begin on %s',
  (scope, begun, day, first) => {
    const on = (day: number) => event('a', { start: march(day, '09:00'), end: march(day, '10:00') })
    const series = { master: on(begun), repeat: weekly(2, 4) }
    const form = { ...editForm(on(day), 'UTC'), repeat: weekly(3, 4) }
    const entry = { ...on(17), recurring: true }
    const editor = editing(entry, form, { scope, series, repeatSetFor: '2026-03-17' })
    expect([repeatAnchor(editor, 'UTC'), shownRule(editor, 'UTC')]).toEqual([first, weekly(3, 4)])
  },
)

test('a series on every other Tuesday that is set to Mondays keeps its weeks', () => {
  const begun = event('a', { start: march(3, '09:00'), end: march(3, '10:00') })
  const entry = event('a', { start: march(17, '09:00'), end: march(17, '10:00'), recurring: true })
  const everyOther = (weekday: number) => ({ ...weekly(weekday), interval: 2 })
  const series = { master: begun, repeat: everyOther(2) }
  const editor = editing(
    entry,
    { repeat: everyOther(1) },
    { scope: 'all', series, repeatSetFor: '2026-03-17' },
  )
  expect(repeatAnchor(editor, 'UTC')).toBe('2026-03-02')
})

test.each([
  ['all', 10],
  ['following', 8],
] as const)('the third of 10 occurrences shows for "%s" that %i are left', (scope, count) => {
  const on = (day: number) => event('a', { start: march(day, '09:00'), end: march(day, '10:00') })
  const series = { master: on(2), repeat: { frequency: 'WEEKLY' as const, interval: 1, count: 10 } }
  expect(shownRule(editing(on(16), {}, { scope, series }), 'UTC')?.count).toBe(count)
})

test.each([
  [{ title: 'b' }, null],
  [{ end: '2026-03-12T08:00' }, null],
  [{ start: '' }, null],
  [{ end: '2026-03-12T11:00' }, { allDay: false, start: march(12, '09:00'), end: march(12, '11:00') }],
])('the change %o is outlined in the grid as %o', (form, timing) => {
  expect(draftTiming(editing(event('a'), form), 'UTC')).toEqual(timing)
})

test('changing the frequency keeps interval and end; changing the end replaces the previous one', () => {
  const weekly = { frequency: 'WEEKLY' as const, interval: 2, weekdays: [0, 4, 2], count: 10 }
  expect(withFrequency(weekly, 'MONTHLY', '2027-01-31')).toEqual({
    frequency: 'MONTHLY',
    interval: 2,
    count: 10,
  })
  expect(calendarRepeatLabel(weekly)).toBe('2주마다 화·목·일 · 10회')
  expect(withEnd(weekly, 'until', '2027-01-31')).toEqual({ ...weekly, count: undefined, until: '2027-03-02' })
})
