import { describe, expect, test } from 'vitest'
import type { Item } from '#shared/records/item.ts'
import { note, section, state, task, vesk } from '#tests/support/records.ts'
import { kanbanColumns, statusDestination } from './kanban.ts'
import { DEFAULT_NOTE_VIEW } from './note-view.ts'
import { noteGroups } from './notes.ts'
import { type ListGroup, listGroups } from './task-groups.ts'
import { listOrder } from './task-order.ts'

const NOW = new Date(2026, 8, 9, 10, 30)

const titles = (items: { title: string }[]) => items.map(({ title }) => title)
const drawn = (groups: ListGroup[]) => groups.map(({ id, label, items }) => [id, label, ...titles(items)])

describe('tasks are ordered', () => {
  const items = [
    task({ title: 'done early', done: true, completedAt: '2026-09-01', deadlineDate: '2026-01-01' }),
    task({ title: 'done unstamped', done: true }),
    task({ title: 'done late', done: true, completedAt: '2026-09-05' }),
    task({ title: 'undated', horizon: '2026-99', createdAt: '2026-01-01' }),
    task({ title: 'week', horizon: '2026-W37', createdAt: '2026-01-02' }),
    task({ title: 'friday', dueDate: '2026-09-11', deadlineDate: '2026-12-01', createdAt: '2026-01-03' }),
    task({ title: 'Äpfel', dueDate: '2026-09-12', createdAt: '2026-01-04' }),
  ]

  test.each([
    ['schedule', ['week', 'friday', 'Äpfel', 'undated', 'done late', 'done early', 'done unstamped']],
    ['deadline', ['friday', 'Äpfel', 'week', 'undated', 'done early', 'done late', 'done unstamped']],
    ['created', ['Äpfel', 'friday', 'week', 'undated', 'done early', 'done late', 'done unstamped']],
    ['title', ['Äpfel', 'friday', 'undated', 'week', 'done early', 'done late', 'done unstamped']],
  ] as const)('by %s', (sort, order) => {
    expect(titles(listOrder(items, sort))).toEqual(order)
    expect(titles(listOrder(items.toReversed(), sort))).toEqual(order)
  })
})

describe('a list is grouped', () => {
  const work = vesk('work')
  const home = vesk('home')
  const sections = [section('s1', 'work'), section('s2', 'work')]
  const items = [
    task({ title: 'filed', workspaceId: 'work', sectionId: 's2' }),
    task({ title: 'loose' }),
    task({ title: 'stray', workspaceId: 'gone' }),
  ]
  const unfiled = task({ title: 'unfiled', workspaceId: 'work', sectionId: 'gone', dueDate: '2026-09-09' })

  test('by section, including empty sections, with a group for items without one at the end', () => {
    const groups = (all: Item[], where: string) =>
      drawn(listGroups(all, 'section', [work, home], NOW, sections, where))
    expect(groups(items, 'all')).toEqual([
      ['section:s1', 'work · s1'],
      ['section:s2', 'work · s2', 'filed'],
      ['section-none:none', '베스크 없음', 'loose', 'stray'],
    ])
    expect(groups(items.slice(0, 1), 'work')).toEqual([
      ['section:s1', 's1'],
      ['section:s2', 's2', 'filed'],
      ['section-none:work', '미분류'],
    ])
    expect(groups([unfiled], 'all')[2]).toEqual(['section-none:work', 'work · 미분류', 'unfiled'])
    expect(groups([], 'none')).toEqual([['section-none:none', '베스크 없음']])
  })

  test('by vesk and by period, without empty groups', () => {
    const groups = (by: 'vesk' | 'period') => drawn(listGroups([...items, unfiled], by, [home, work], NOW))
    expect(groups('vesk')).toEqual([
      ['vesk:work', 'work', 'unfiled', 'filed'],
      ['vesk:none', '베스크 없음', 'loose', 'stray'],
    ])
    expect(groups('period')).toEqual([
      ['period:today', '오늘', 'unfiled'],
      ['period:someday', '언젠가', 'filed', 'loose', 'stray'],
    ])
  })

  test('by status, with the status names of the vesk if it shows only one', () => {
    const states = [
      state('b', 'work', { sortOrder: 2 }),
      state('a', 'work', { sortOrder: 1 }),
      state('c', 'home'),
    ]
    const named = vesk('work', { todoLabel: '대기열' })
    const all = [...items, task({ title: 'doing', workspaceId: 'work', stateId: 'b' })]
    const groups = (where: string) =>
      drawn(listGroups(all, 'status', [named, home], NOW, [], where, 'title', states))
    expect(groups('work')).toEqual([
      ['kanban:todo', '대기열', 'filed', 'loose', 'stray'],
      ['kanban:state:a', 'a'],
      ['kanban:state:b', 'b', 'doing'],
      ['kanban:done', '완료'],
    ])
    expect(groups('all')).toEqual([
      ['kanban:todo', '할 일', 'filed', 'loose', 'stray'],
      ['kanban:in_progress', '진행 중', 'doing'],
      ['kanban:done', '완료'],
    ])
  })
})

test('a task dropped on a column goes to a state of its own vesk', () => {
  const states = [state('b', 'work', { sortOrder: 2 }), state('a', 'work', { sortOrder: 1 })]
  const destination = (column: string, fields: Partial<Item> = {}) =>
    statusDestination(task({ workspaceId: 'work', ...fields }), column, states)
  expect(destination('in_progress')).toEqual({ kind: 'state', id: 'a' })
  expect(destination('in_progress', { stateId: 'b' })).toEqual({ kind: 'state', id: 'b' })
  expect(() => destination('in_progress', { workspaceId: 'home' })).toThrow('사이 상태가 없어요')
  for (const { id, to } of kanbanColumns([], 'schedule', { workspace: vesk('work'), states }))
    expect(destination(id)).toEqual(to)
})

test('notes are sorted and grouped as their view says, with the selected vesk even when it is empty', () => {
  const notes = [
    note({ id: '1', title: '나', workspaceId: 'work', updatedAt: '2026-01-02', createdAt: '2026-01-01' }),
    note({ id: '2', title: '', body: '가', updatedAt: '2026-01-01', createdAt: '2026-01-03' }),
    note({ id: '3', title: '다', workspaceId: 'gone', updatedAt: '2026-01-03', createdAt: '2026-01-02' }),
  ]
  const ids = (sort: 'created' | 'updated' | 'title') =>
    noteGroups(notes, { ...DEFAULT_NOTE_VIEW, sort }, [])[0]!
      .items.map(({ id }) => id)
      .join('')
  expect([ids('created'), ids('updated'), ids('title')]).toEqual(['231', '312', '213'])

  const byVesk = { ...DEFAULT_NOTE_VIEW, group: 'vesk', where: 'home' } as const
  const vesks = ['home', 'work', 'idle'].map(id => vesk(id))
  expect(drawn(noteGroups(notes, byVesk, vesks))).toEqual([
    ['vesk:home', 'home'],
    ['vesk:work', 'work', '나'],
    ['vesk:none', '베스크 없음', '', '다'],
  ])
})
