/** A state that a vesk defines for its tasks, between to-do and done. */
export interface TaskState {
  id: string
  workspaceId: string
  name: string
  sortOrder: number
  createdAt: string
  updatedAt: string
  deletedAt: string | null
}

export type StateRef = { kind: 'todo' } | { kind: 'state'; id: string } | { kind: 'done' }

/** The task fields that a vesk can hide, in the order in which they are offered. */
export const HIDEABLE_FIELDS = ['schedule', 'deadline', 'recur', 'section', 'priority'] as const

export type HideableField = (typeof HIDEABLE_FIELDS)[number]

/** The fields of an item that decide its state. */
export interface Stated {
  kind: 'task' | 'note'
  workspaceId: string | null
  stateId?: string | null
  done: boolean
}

export function stateOf(item: Stated, states: readonly TaskState[]): StateRef {
  if (item.done) return { kind: 'done' }
  const state = liveState(item, states)
  return state ? { kind: 'state', id: state.id } : { kind: 'todo' }
}

/** The state an item is filed under; a removed state, or one of another vesk, counts as none. */
export function liveState(item: Stated, states: readonly TaskState[]): TaskState | undefined {
  if (item.kind !== 'task' || !item.workspaceId || !item.stateId) return undefined
  return states.find(
    state => state.id === item.stateId && state.workspaceId === item.workspaceId && state.deletedAt === null,
  )
}

export function statusOf(item: Stated, states: readonly TaskState[]): 'todo' | 'in_progress' | 'done' {
  const { kind } = stateOf(item, states)
  return kind === 'state' ? 'in_progress' : kind
}

/** Two states of one vesk may not share this key. */
export const stateNameKey = (name: string): string => name.trim().toLowerCase()
