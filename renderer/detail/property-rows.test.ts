import { expect, test } from 'vitest'
import type { Item } from '#shared/records/item.ts'
import type { HideableField } from '#shared/records/task-state.ts'
import { task } from '#tests/support/records.ts'
import { convertLabel } from './convert-label.ts'
import { filledRows, foldRows, hidesValues } from './property-rows.ts'

function rows(fields: Partial<Item>, hidden: HideableField[] = [], showHidden = false, showAll = false) {
  const item = task(fields)
  const filledHere = new Set(filledRows(item, ''))
  const { shown, folded } = foldRows({ item, hidden: new Set(hidden), showHidden, showAll, filledHere })
  return [[...shown].join(' '), folded.join(' · ')]
}

test('empty properties are folded, and so are those hidden by the vesk', () => {
  const dated = { workspaceId: 'v', dueDate: '2026-03-12', priority: 'high' as const }
  expect(rows({})).toEqual(['', '우선순위 · 마감 · 지평 · 날짜 · 시간 · 반복'])
  expect(rows(dated)).toEqual(['priority date', '섹션 · 마감 · 지평 · 시간 · 반복'])
  expect(rows(dated, ['schedule'])).toEqual(['priority', '섹션 · 마감 · 반복'])
  expect(rows(dated, ['schedule'], true)).toEqual(['priority date', '섹션 · 마감 · 반복'])
  expect(rows({ recur: '매일' }, ['priority'], false, true)).toEqual([
    'horizon date time repeat',
    '지평 · 날짜 · 시간',
  ])
})

test('hidden values, including timeboxes, are reported', () => {
  const hides = (field: HideableField, fields: Partial<Item>, timeboxes = 0) =>
    hidesValues(task(fields), new Set([field]), '', timeboxes)
  expect(hides('schedule', { horizon: '2026' })).toBe(true)
  expect(hides('schedule', {}, 1)).toBe(true)
  expect(hides('recur', { horizon: '2026' }, 1)).toBe(false)
})

test.each([
  [{}, 0, '노트로 바꾸기'],
  [{ priority: 'low' }, 0, '노트로 바꾸기 · 우선순위 해제'],
  [{ deadlineDate: '2026-03-12' }, 0, '노트로 바꾸기 · 일정 지움'],
  [{ priority: 'low' }, 1, '노트로 바꾸기 · 일정 지움 · 우선순위 해제'],
  [{ kind: 'note' }, 0, '작업으로 바꾸기'],
] as const)('the way to the other kind says what it takes away: %j', (fields, timeboxes, label) => {
  expect(convertLabel(task(fields), timeboxes)).toBe(label)
})
