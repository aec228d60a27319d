import { t } from '#shared/language/translate.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { liveState, type StateRef, stateOf, statusOf, type TaskState } from '#shared/records/task-state.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import { byText } from './order.ts'
import { listOrder } from './task-order.ts'
import type { TaskViewConfig } from './task-view.ts'
import { displayTaskStatus, stateRefKey, type TaskStatus } from './vocabulary.ts'

/** A state that a vesk's tasks can have. */
export interface StatusChoice {
  /** "todo", "done", or "state:" with a state's id. */
  id: string
  to: StateRef
  label: string
}

/** A column for a state of one vesk, or for a status that all vesks share. */
export interface KanbanColumn {
  id: string
  status: TaskStatus
  label: string
  items: ItemSummary[]
  to?: StateRef
}

export type KanbanScope = 'all' | { workspace: Workspace; states: readonly TaskState[] }

/** A vesk's states in order, from "to do" to "done", with the vesk's own names for these two. */
export function stateChoices(
  workspace: Pick<Workspace, 'id' | 'todoLabel' | 'doneLabel'> | null | undefined,
  states: readonly TaskState[],
): StatusChoice[] {
  const choice = (to: StateRef, label: string): StatusChoice => ({ id: stateRefKey(to), to, label })
  return [
    choice({ kind: 'todo' }, workspace?.todoLabel || displayTaskStatus('todo')),
    ...statesOf(workspace?.id, states).map(({ id, name }) => choice({ kind: 'state', id }, name)),
    choice({ kind: 'done' }, workspace?.doneLabel || displayTaskStatus('done')),
  ]
}

export function kanbanColumns(
  items: readonly ItemSummary[],
  sort: TaskViewConfig['sort'] = 'schedule',
  scope: KanbanScope = 'all',
  states: readonly TaskState[] = [],
): KanbanColumn[] {
  const ordered = listOrder(items, sort)
  if (scope === 'all') {
    const byStatus = Map.groupBy(ordered, item => statusOf(item, states))
    return (['todo', 'in_progress', 'done'] as const).map(status => ({
      id: status,
      status,
      label: displayTaskStatus(status),
      items: byStatus.get(status) ?? [],
    }))
  }
  const byState = Map.groupBy(ordered, item => stateRefKey(stateOf(item, scope.states)))
  return stateChoices(scope.workspace, scope.states).map(choice => ({
    ...choice,
    status: choice.to.kind === 'state' ? 'in_progress' : choice.to.kind,
    items: byState.get(choice.id) ?? [],
  }))
}

/** The state that a task gets when it is dropped on a column. Throws if its vesk has no such state. */
export function statusDestination(item: ItemSummary, column: string, states: readonly TaskState[]): StateRef {
  if (column === 'todo' || column === 'done') return { kind: column }
  if (column.startsWith('state:')) return { kind: 'state', id: column.slice('state:'.length) }
  const state = liveState(item, states) ?? statesOf(item.workspaceId, states)[0]
  if (!state) throw new Error(t('states.noIntermediate'))
  return { kind: 'state', id: state.id }
}

/** A vesk's own states, between "to do" and "done", in order. */
export const statesOf = (workspaceId: string | null | undefined, states: readonly TaskState[]) =>
  states
    .filter(state => state.workspaceId === workspaceId && state.deletedAt === null)
    .sort((a, b) => a.sortOrder - b.sortOrder || byText(a.id, b.id))
