import { describe, expect, test } from 'vitest'
import { section, state, vesk } from '#tests/support/records.ts'
import type { TaskViewConfig } from '../view/task-view.ts'
import { lineHint, newItemDefaults, type SlotPage, slotDefaults } from './slots.ts'

// A Wednesday.
const now = new Date(2026, 8, 16, 12)
const page = (view: Partial<TaskViewConfig> = {}, more: Partial<SlotPage> = {}): SlotPage => ({
  kind: 'task',
  view: { layout: 'list', where: 'all', group: 'none', range: 'all', ...view },
  noteView: {},
  where: view.where ?? 'all',
  workspaces: [vesk('desk'), vesk('shop')],
  sections: [section('proofs', 'desk')],
  now,
  ...more,
})

describe('a new task’s defaults, by the group or column where it is added', () => {
  const thisWeek = { dueDate: null, horizon: '2026-W38' }
  test.each<[slot: string, SlotPage, defaults: object]>([
    ['head', page(), { workspaceId: null }],
    ['head', page({ range: 'today' }), { workspaceId: null, dueDate: '2026-09-16', horizon: null }],
    ['head', page({ layout: 'board', range: 'today', where: 'desk' }), { workspaceId: 'desk' }],
    ['board:week', page({ layout: 'board', range: 'today' }), { workspaceId: null, ...thisWeek }],
    ['period:today', page(), { workspaceId: null, dueDate: '2026-09-16', horizon: null }],
    ['section:proofs', page({ range: 'week' }), { workspaceId: 'desk', sectionId: 'proofs', ...thisWeek }],
    ['section-none:shop', page(), { workspaceId: 'shop', sectionId: null }],
    ['kanban:state:proof', page({ where: 'desk' }), { workspaceId: 'desk', stateId: 'proof' }],
    ['vesk:shop', page(), { workspaceId: 'shop' }],
    ['vesk:gone', page(), { workspaceId: null }],
  ])('%s', (slot, page, defaults) => expect(slotDefaults(slot, page)).toEqual(defaults))
})

test('an item can’t be added to a deleted vesk or section', () => {
  const notes = page({}, { kind: 'note' })
  expect(slotDefaults('vesk:shop', notes)).toEqual({ workspaceId: 'shop' })
  expect(() => slotDefaults('vesk:gone', notes)).toThrow('베스크가 삭제되었습니다. 입력을 보존했습니다')
  expect(() => slotDefaults('section:gone', page())).toThrow('섹션이 삭제되었습니다. 입력을 보존했습니다')
})

test('a new task gets the values that the view filters by', () => {
  const states = [state('second', 'desk', { sortOrder: 2 }), state('first', 'desk', { sortOrder: 1 })]
  expect(newItemDefaults('head', page({ priority: 'high' }), states)).toMatchObject({ priority: 'high' })
  expect(newItemDefaults('head', page({ priority: 'none' }), states)).toEqual({ workspaceId: null })
  const underWay = { status: 'in_progress' } as const
  expect(newItemDefaults('vesk:desk', page(underWay), states)).toMatchObject({ stateId: 'first' })
  expect(() => newItemDefaults('vesk:shop', page(underWay), states)).toThrow('사이 상태가 없어요')
  expect(() => newItemDefaults('head', page(underWay), states)).toThrow('베스크를 고른 뒤')
})

test.each<[text: string, Partial<TaskViewConfig>, hint: string | null]>([
  ['보고서', { range: 'today' }, null],
  ['보고서 다음 주', { range: 'all' }, '→ 다음 주'],
  ['보고서 다음 주', { range: 'today' }, '→ 다음 주 · 현재 필터 밖'],
  ['보고서 내일', { range: 'week' }, '→ 내일'],
  ['보고서 내일', { range: 'today', layout: 'board' }, '→ 내일'],
  ['보고서 내일', { range: 'all', tag: 'print' }, '→ 내일 · 현재 필터 밖'],
  ['보고서', { range: 'today', tag: 'print' }, '현재 필터 밖'],
])('the hint under "%s" in %o', (text, view, hint) => {
  expect(lineHint('list', text, page(view))?.text ?? null).toBe(hint)
})

test('a new note is hidden by a tag filter', () => {
  const hint = (tag?: string) => lineHint('note', '생각', page({}, { kind: 'note', noteView: { tag } }))
  expect([hint()?.text, hint('print')?.text]).toEqual([undefined, '현재 필터 밖'])
})

test('the hint says so when a task without a schedule would be outside the filter', () => {
  expect(lineHint('section:gone', '보고서', page({ range: 'today' }))?.text).toBe(
    '→ 일정 없음 · 현재 필터 밖',
  )
})
