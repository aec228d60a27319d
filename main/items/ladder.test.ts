import { beforeEach, expect, test } from 'vitest'
import type { Item, ScheduleChange } from '#shared/records/item.ts'
import { openTestItems, type TestItems } from './testing.ts'

let app: TestItems
beforeEach(async () => {
  app = await openTestItems()
})

const MONDAY = '2026-03-02'
const RULE_FORM = '반복은 매일 / 매주 월수금 / 매월 15일 / 완료 후 90일 형식입니다'
const NO_HORIZON = '반복하는 작업은 지평에 둘 수 없습니다'

const dated = { dueDate: MONDAY, startTime: '09:00', endTime: '10:00', horizon: null }
const inWeek = { dueDate: null, startTime: null, endTime: null, horizon: '2026-W10' }
const someday = { ...inWeek, horizon: null }
const daily = { ...dated, recur: '매일' }

type Move = (id: string) => Promise<Item>

test.each<[string, Partial<Item>, Move, Partial<Item>]>([
  [
    'a date takes the horizon off',
    inWeek,
    id => app.items.setDue(id, '2026-02-30'),
    { ...someday, dueDate: '2026-02-30' },
  ],
  ['no date, no times', dated, id => app.items.setDue(id, null), someday],
  ['a horizon takes date and times off', dated, id => app.items.setHorizon(id, '2026-W10'), inWeek],
  ['clearing a horizon leaves the date', dated, id => app.items.setHorizon(id, null), dated],
  [
    'another day keeps the times',
    dated,
    id => app.items.place(id, '2026-03-05', null),
    { ...dated, dueDate: '2026-03-05' },
  ],
  ['into the week column', dated, id => app.items.place(id, null, '2026-W10'), inWeek],
  ['to someday', inWeek, id => app.items.place(id, null, null), someday],
  [
    'a repeating task onto a date',
    daily,
    id => app.items.place(id, '2026-03-05', null),
    { dueDate: '2026-03-05' },
  ],
  [
    'an end without a start',
    dated,
    id => app.items.setTime(id, null, '11:00'),
    { startTime: null, endTime: null },
  ],
  [
    'a first rule',
    { ...inWeek, stateId: 's', done: true, deadlineDate: MONDAY },
    id => app.items.setRecur(id, ' 매주 화목 '),
    { recur: '매주 화목', dueDate: '2026-03-03', horizon: null, stateId: null, deadlineDate: null },
  ],
  [
    'a rule that other versions of the app read',
    dated,
    id => app.items.setRecur(id, '매달 25일'),
    { recur: '매월 25일' },
  ],
  [
    'no rule any more',
    { ...daily, stateId: 's' },
    id => app.items.setRecur(id, ' '),
    { ...dated, recur: null, stateId: 's' },
  ],
])('%s', async (_, from, move, to) => {
  const { id } = await app.addTask('보고서', from)
  expect(await move(id)).toMatchObject(to)
  expect(await app.stored(id)).toMatchObject({ ...to, done: false })
})

test.each<[string, Partial<Item>, Move, string]>([
  ['a horizon for a repeating task', daily, id => app.items.setHorizon(id, '2026'), NO_HORIZON],
  ['someday for a repeating task', daily, id => app.items.place(id, null, null), NO_HORIZON],
  [
    'a place for a note',
    { kind: 'note' },
    id => app.items.place(id, MONDAY, null),
    '노트는 일정을 갖지 않습니다',
  ],
  ['a time without a date', someday, id => app.items.setTime(id, '09:00', null), '날짜를 먼저 정하세요'],
  ['an unreadable rule', dated, id => app.items.setRecur(id, '가끔'), RULE_FORM],
  [
    'a stale deadline',
    dated,
    id => app.items.setDeadline(id, '2026-02-30', MONDAY),
    '마감일이 변경되었습니다. 다시 확인하세요',
  ],
  [
    'a deadline on no day',
    dated,
    id => app.items.setDeadline(id, '2026-02-30', null),
    '마감 날짜를 확인하세요',
  ],
  [
    'a deadline for a repeating task',
    daily,
    id => app.items.setDeadline(id, MONDAY, null),
    '단발 작업만 별도 마감을 갖습니다',
  ],
  [
    'a category for a task',
    dated,
    id => app.items.setNoteCategory(id, 'plan', null),
    '노트만 분류할 수 있습니다',
  ],
  [
    'a stale category',
    { kind: 'note' },
    id => app.items.setNoteCategory(id, 'plan', 'plan'),
    '노트 분류가 변경되었습니다. 다시 확인하세요',
  ],
  [
    'a stale priority',
    dated,
    id => app.items.setPriority(id, 'high', 'low'),
    '우선순위가 변경되었습니다. 다시 확인하세요',
  ],
  ['no item', dated, () => app.items.setPriority('gone', 'high', null), '항목을 찾을 수 없습니다'],
  [
    'no priority and no item',
    dated,
    () => app.items.setPriority('gone', '' as 'high', null),
    '우선순위는 높음',
  ],
])('refuses %s', async (_, from, move, sentence) => {
  const { id } = await app.addTask('보고서', from)
  const before = await app.everything()
  await expect(move(id)).rejects.toThrow(sentence)
  expect(await app.everything()).toEqual(before)
})

const seen = { ...dated, recur: null }
test.each<[Partial<ScheduleChange>, string | null]>([
  [{ startTime: '23:00', endTime: '01:00' }, null],
  [{ dueDate: null }, null],
  [
    { seen: { ...seen, horizon: undefined as unknown as null } },
    '작업 일정이 다른 곳에서 변경되었습니다. 다시 확인하세요',
  ],
  [{ seen: undefined }, '잘못된 작업 일정입니다'],
  [{ dueDate: '2026-02-30' }, '날짜를 확인하세요'],
  [{ startTime: '24:00' }, '시간을 확인하세요'],
  [{ startTime: '10:00', endTime: '10:00' }, '시작과 종료 시간을 확인하세요'],
  [{ endTime: '10:00' }, '시작과 종료 시간을 확인하세요'],
  [{ dueDate: null, startTime: '10:00' }, '시작과 종료 시간을 확인하세요'],
])('schedules %j', async (given, sentence) => {
  const { id } = await app.addTask('보고서', dated)
  const change = { dueDate: '2026-03-04', startTime: null, endTime: null, seen, ...given } as ScheduleChange
  const scheduled = app.items.schedule(id, change)
  if (sentence) return expect(scheduled).rejects.toThrow(sentence)
  const { dueDate, startTime, endTime } = change
  expect(await scheduled).toMatchObject({ dueDate, startTime, endTime, horizon: null })
})
