import { expect, test } from 'vitest'
import { type Stated, stateOf, statusOf, type TaskState } from './task-state.ts'

const at = '2026-03-02T09:00:00.000Z'
const state = (id: string, given: Partial<TaskState> = {}): TaskState => ({
  ...{ id, workspaceId: 'vesk', name: id, sortOrder: 0, createdAt: at, updatedAt: at, deletedAt: null },
  ...given,
})
const states = [state('review'), state('removed', { deletedAt: at }), state('foreign', { workspaceId: 'x' })]
const task: Stated = { kind: 'task', workspaceId: 'vesk', stateId: 'review', done: false }

test.each<[Partial<Stated>, object, string]>([
  [{}, { kind: 'state', id: 'review' }, 'in_progress'],
  [{ done: true }, { kind: 'done' }, 'done'],
  [{ stateId: null }, { kind: 'todo' }, 'todo'],
  [{ stateId: 'removed' }, { kind: 'todo' }, 'todo'],
  [{ stateId: 'foreign' }, { kind: 'todo' }, 'todo'],
  [{ workspaceId: null }, { kind: 'todo' }, 'todo'],
  [{ kind: 'note' }, { kind: 'todo' }, 'todo'],
])('a task with %o stands at %o', (given, place, status) => {
  const item = { ...task, ...given }
  expect([stateOf(item, states), statusOf(item, states)]).toEqual([place, status])
})
