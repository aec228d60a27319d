import { afterEach, describe, expect, test, vi } from 'vitest'
import { setUiLocale } from '#shared/language/locale.ts'
import type { PlanBlock } from '#shared/records/calendar.ts'
import { note, task, vesk } from '#tests/support/records.ts'
import { boardColumns, columnDefaults, columnOf } from './date-board.ts'
import { dayLabel, daysUntil, displayWeekday, localDate, weekdaysLabel } from './days.ts'
import { noteLabel, notePreview, taskLabel } from './notes.ts'
import { clipToDay, mergeBlocks, plannedLabel, timeRange } from './plan-blocks.ts'
import { dueLabel, horizonChoices, horizonLabel, quickHint, taskScheduleLabel } from './schedule.ts'

/** Wednesday of the week of 7 to 13 September. */
const NOW = new Date(2026, 8, 9, 10, 30)

afterEach(() => setUiLocale('ko'))

const inBoth = (label: () => string | null) =>
  ['ko', 'en-US'].map(language => {
    setUiLocale(language)
    return label()
  })

test('dates and weekdays are right after a flight east', () => {
  vi.useFakeTimers()
  const labels = () => [dayLabel('2026-09-17'), displayWeekday(1), dueLabel(task({ dueDate: '2026-09-18' }))]
  try {
    for (const zone of ['America/New_York', 'Asia/Seoul']) {
      vi.stubEnv('TZ', zone)
      vi.setSystemTime(new Date(2026, 8, 9, 10, 30))
      expect(labels()).toEqual(['9월 17일 (목)', '월', '9월 18일'])
    }
  } finally {
    vi.unstubAllEnvs()
    vi.useRealTimers()
  }
})

describe('a task says when it is due', () => {
  test.each([
    [{ dueDate: '2026-09-08' }, '1일 지남', '1 day overdue'],
    [{ dueDate: '2026-09-06', recur: '매일' }, '3일 지남', '3 days overdue'],
    [{ dueDate: '2026-09-09', startTime: '15:00', recur: '매일' }, '오늘 15:00', 'Today 15:00'],
    [{ dueDate: '2026-09-12', recur: '매일' }, '매일', '매일'],
    [{ dueDate: '2026-09-10' }, '내일', 'Tomorrow'],
    [{ dueDate: '2026-09-16', startTime: '09:00' }, '7일 뒤 09:00', 'In 7 days 09:00'],
    [{ dueDate: '2026-09-17' }, '9월 17일', 'September 17'],
    [{ dueDate: '2027-01-05' }, '2027년 1월 5일', 'January 5, 2027'],
    [{ recur: '매주 월' }, '매주 월', '매주 월'],
    [{ horizon: '2026-W37' }, '이번 주', 'This week'],
    [{}, null, null],
  ])('%j', (fields, korean, english) => {
    expect(inBoth(() => dueLabel(task(fields), NOW))).toEqual([korean, english])
  })

  test('without the fields that its vesk hides', () => {
    const item = task({ dueDate: '2026-09-12', recur: '매일' })
    const label = (...hidden: string[]) =>
      taskScheduleLabel(item, vesk('v1', { hiddenFields: JSON.stringify(hidden) }), NOW)
    expect(label('schedule')).toBe('매일')
    expect(label('recur')).toBe('3일 뒤')
    expect(label('schedule', 'recur')).toBeNull()
  })
})

test.each([
  ['2026-W38', '다음 주', 'Next week'],
  ['2026-W36', '8월 31일 주', 'Week of Aug 31'],
  ['2027-W02', '2027년 1월 11일 주', 'Week of Jan 11, 2027'],
  ['2026-10', '다음 달', 'Next month'],
  ['2026-12', '12월', 'Dec'],
  ['2027-02', '2027년 2월', 'Feb 2027'],
  ['2027', '내년', 'Next year'],
  ['2030', '2030년', '2030'],
  ['2026-13', null, null],
])('the horizon %s is called %s', (key, korean, english) => {
  expect(inBoth(() => horizonLabel(key, NOW))).toEqual([korean, english])
})

test('the menu of horizons also offers the current one', () => {
  const values = (current: string | null) => horizonChoices(current, NOW).map(({ value }) => value)
  const offered = ['2026-W37', '2026-W38', '2026-09', '2026-10', '2026', '2027']
  expect(values('2026-10')).toEqual(offered)
  expect(values('2026-12')).toEqual(['2026-12', ...offered])
})

test.each([
  ['보고서 내일 오후 3시~5시', '→ 내일 15:00–17:00'],
  ['회의 10:30', '→ 내일 10:30'],
  ['정산 다음 달', '→ 다음 달'],
  ['매주 금 정산', '→ 모레 매주 금'],
  ['치과 9월 20일', '→ 9월 20일 (일)'],
  ['치과 9월 8일', '→ 9월 8일 (수)'],
  ['보험 2028년 9월 8일', '→ 2028년 9월 8일 (금)'],
  ['내일', null],
  ['보고서', null],
])('while typing "%s" the hint is %s', (line, hint) => {
  expect(quickHint(line, NOW)).toBe(hint)
})

test('days and weekdays have short names', () => {
  expect(dayLabel('2026-09-08', NOW)).toBe('9월 8일 (화)')
  expect(localDate('2026-12-21T12:00:00.000Z')).toBe('2026. 12. 21.')
  const sets = [
    [1, 2, 3, 4, 5],
    [0, 6],
    [6, 0, 1],
    [0, 1, 2, 3, 4, 5, 6],
  ]
  expect(sets.map(weekdaysLabel)).toEqual(['평일', '주말', '월 토 일', '매일'])
  setUiLocale('en-GB')
  expect([displayWeekday(0), localDate('2026-12-21T12:00:00.000Z')]).toEqual(['Sun', '21/12/2026'])
  expect(daysUntil('2026-08-31', NOW)).toBe(-9)
})

describe('the date board', () => {
  test.each([
    ['today', { dueDate: '2026-09-01' }],
    ['today', { dueDate: '2026-09-09' }],
    ['week', { dueDate: '2026-09-13' }],
    ['month', { dueDate: '2026-09-14' }],
    ['year', { dueDate: '2026-10-01' }],
    ['year', { dueDate: '2027-10-01' }],
    ['month', { horizon: '2026-10' }],
    ['someday', { horizon: '2026-13' }],
    ['someday', {}],
  ])('shows in column "%s" a task with %j', (column, fields) => {
    expect(columnOf(task(fields), NOW)).toBe(column)
  })

  test('gives a moved task a schedule that belongs to its new column', () => {
    for (const { id } of boardColumns([], NOW)) expect(columnOf(columnDefaults(id, NOW), NOW)).toBe(id)
  })

  test('orders a column by date, the done last', () => {
    const items = [
      task({ title: 'done', dueDate: '2026-09-01', done: true }),
      task({ title: 'today', dueDate: '2026-09-09' }),
      task({ title: 'late', dueDate: '2026-09-02', createdAt: '2' }),
      task({ title: 'late too', dueDate: '2026-09-02', createdAt: '1' }),
    ]
    const today = boardColumns(items, NOW).find(({ id }) => id === 'today')!
    expect(today.items.map(({ title }) => title)).toEqual(['late too', 'late', 'today', 'done'])
  })
})

describe('the plan of a day', () => {
  const block = (from: number, to: number, fields: Partial<PlanBlock> = {}): PlanBlock => ({
    eventId: `${from}`,
    workspaceId: 'v1',
    itemId: null,
    title: 'plan',
    start: new Date(2026, 8, 9, from).toISOString(),
    end: new Date(2026, 8, 9, to).toISOString(),
    ...fields,
  })

  test('clips its blocks at midnight', () => {
    const blocks = clipToDay([block(-5, -1), block(-2, 1), block(22, 26)], NOW.getTime())
    expect(blocks.map(timeRange)).toEqual(['00:00–01:00', '22:00–24:00'])
  })

  test('joins adjacent blocks of the same vesk or task', () => {
    const blocks = [
      block(11, 12),
      block(9, 11),
      block(13, 14),
      block(10, 12, { workspaceId: 'v2', title: 'other' }),
      block(9, 10, { itemId: 'task' }),
    ]
    expect(mergeBlocks(blocks).map(timeRange)).toEqual([
      '09:00–10:00',
      '09:00–12:00',
      '10:00–12:00',
      '13:00–14:00',
    ])
    expect(plannedLabel(mergeBlocks(blocks))).toBe('6시간')
  })

  test.each([
    [[], '0분'],
    [[block(9, 10.5)], '1시간'],
    [[block(9, 11)], '2시간'],
    [[block(9, 11, { itemId: 'task' })], '0분'],
  ])('adds up to a length', (blocks, label) => {
    expect(plannedLabel(blocks)).toBe(label)
  })
})

test('a note is called by its title or its first line, and previews the rest', () => {
  const body = '\n첫 줄\n\n- 둘째\n- 셋째\n\n넷째'
  const untitled = note({ title: '', body })
  expect([noteLabel(untitled), notePreview(untitled)]).toEqual(['첫 줄', '둘째\n셋째'])
  const titled = note({ title: '제목', body })
  expect([noteLabel(titled), notePreview(titled, 6)]).toEqual(['제목', '첫 줄\n둘째\n셋째\n넷째'])
  const empty = note({ title: '' })
  expect([noteLabel(empty), notePreview(empty)]).toEqual(['빈 노트', null])
})

test('a task without a title is named by its first line', () => {
  const untitled = { title: '', body: '\n첫 줄\n둘째' }
  expect([taskLabel(task(untitled)), taskLabel(task({ title: '' }))]).toEqual(['첫 줄', '제목 없음'])
})
