import { randomUUID } from 'node:crypto'
import type { Clock } from '#main/clock.ts'
import { nextOrder } from '#main/database/next-order.ts'
import type { Transaction } from '#main/database/queryable.ts'
import type { SqliteItemRepo } from '#main/items/item-repository.ts'
import type { SqliteWorkspaceRepo } from '#main/vesks/workspace-repository.ts'
import { refusal } from '#shared/language/refusal.ts'
import { isText, parseJson } from '#shared/records/reading.ts'
import { HIDEABLE_FIELDS, type StateRef, stateNameKey, type TaskState } from '#shared/records/task-state.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import type { SqliteTaskStateRepo } from './task-state-repository.ts'

const MAX_STATES = 10
const MAX_HIDDEN = 20

export interface TaskStateServiceDeps {
  states: SqliteTaskStateRepo
  workspaces: Pick<SqliteWorkspaceRepo, 'get' | 'update'>
  items: Pick<SqliteItemRepo, 'listInState' | 'update'>
  clock: Clock
  transaction: Transaction
}

export interface StateRemoval {
  seen: Pick<TaskState, 'name' | 'sortOrder' | 'updatedAt'>
  /** The new state of the removed state's open tasks. */
  moveTo: Exclude<StateRef, { kind: 'done' }>
}

export interface EndLabels {
  todo: string | null
  done: string | null
}

/** The states that each vesk defines between to-do and done, and its own names for these two. */
export class TaskStateService {
  private readonly deps: TaskStateServiceDeps

  constructor(deps: TaskStateServiceDeps) {
    this.deps = deps
  }

  list(workspaceId?: string): Promise<TaskState[]> {
    return this.deps.states.list(workspaceId)
  }

  create(workspaceId: string, name: string): Promise<TaskState> {
    const { states, transaction } = this.deps
    return transaction(async () => {
      const workspace = await this.workspace(workspaceId)
      const others = await states.list(workspaceId)
      const clean = nameAvailable(workspace, others, name)
      if (others.length >= MAX_STATES) throw refusal('stateLimit')
      const at = this.now()
      const state: TaskState = {
        id: randomUUID(),
        workspaceId,
        name: clean,
        sortOrder: nextOrder(others),
        createdAt: at,
        updatedAt: at,
        deletedAt: null,
      }
      await states.put(state)
      return state
    })
  }

  /** `seen`: the name that the caller showed. */
  rename(id: string, name: string, seen: string): Promise<TaskState> {
    const { states, transaction } = this.deps
    return transaction(async () => {
      const state = await this.get(id)
      if (state.name !== seen) throw changed()
      const workspace = await this.workspace(state.workspaceId)
      const others = (await states.list(workspace.id)).filter(other => other.id !== id)
      const renamed = { ...state, name: nameAvailable(workspace, others, name), updatedAt: this.now() }
      await states.put(renamed)
      return renamed
    })
  }

  /** `seen`: the ids of the vesk's states in the order that the caller showed. */
  move(id: string, direction: -1 | 1, seen: string[]): Promise<void> {
    const { states, transaction } = this.deps
    return transaction(async () => {
      if (direction !== -1 && direction !== 1) throw refusal('stateOrder')
      const { workspaceId } = await this.get(id)
      await this.workspace(workspaceId)
      const order = await states.list(workspaceId)
      const unchanged = Array.isArray(seen) && seen.length === order.length
      if (!unchanged || order.some((state, index) => state.id !== seen[index])) throw changed()

      const from = order.findIndex(state => state.id === id)
      const [moved, neighbour] = [order[from], order[from + direction]]
      if (!moved || !neighbour) return
      order[from] = neighbour
      order[from + direction] = moved
      const updatedAt = this.now()
      for (const [sortOrder, state] of order.entries()) await states.put({ ...state, sortOrder, updatedAt })
    })
  }

  remove(id: string, input: StateRemoval): Promise<void> {
    const { items, states, transaction } = this.deps
    return transaction(async () => {
      const state = await this.get(id)
      await this.workspace(state.workspaceId)
      const { seen, moveTo } = input ?? {}
      const { name, sortOrder, updatedAt } = state
      if (seen?.name !== name || seen.sortOrder !== sortOrder || seen.updatedAt !== updatedAt) throw changed()
      const target = await this.destination(state, moveTo)

      const at = this.now()
      for (const item of await items.listInState(id)) {
        await items.update({ ...item, stateId: item.done ? null : target, updatedAt: at })
      }
      await states.put({ ...state, updatedAt: at, deletedAt: at })
    })
  }

  /** An empty label restores the usual name. */
  setLabels(workspaceId: string, labels: EndLabels & { seen: EndLabels }): Promise<Workspace> {
    const { states, transaction, workspaces } = this.deps
    return transaction(async () => {
      if (!isLabel(labels?.todo) || !isLabel(labels.done)) throw refusal('stateName')
      const workspace = await this.workspace(workspaceId)
      const { seen } = labels
      if (seen?.todo !== workspace.todoLabel || seen.done !== workspace.doneLabel) throw changed()
      const labelled: Workspace = {
        ...workspace,
        todoLabel: labels.todo?.trim() ? stateName(labels.todo) : null,
        doneLabel: labels.done?.trim() ? stateName(labels.done) : null,
        updatedAt: this.now(),
      }
      const { todo, done } = reserved(labelled)
      if (todo.some(key => done.includes(key))) throw refusal('stateDuplicate')
      for (const { name } of await states.list(workspaceId)) nameAvailable(labelled, [], name)
      await workspaces.update(labelled)
      return labelled
    })
  }

  /** `seen`: the stored text that the caller showed. */
  setHiddenFields(workspaceId: string, fields: string[], seen: string | null): Promise<Workspace> {
    const { transaction, workspaces } = this.deps
    return transaction(async () => {
      const workspace = await this.workspace(workspaceId)
      if (workspace.hiddenFields !== seen) throw refusal('hiddenChanged')
      if (!Array.isArray(fields) || !fields.every(isHideable)) throw refusal('hiddenField')
      // Fields that only a newer version knows stay hidden.
      const unknown = readNames(workspace.hiddenFields).filter(name => !isHideable(name))
      const merged = [...new Set([...unknown, ...fields])]
      if (merged.length > MAX_HIDDEN) throw refusal('hiddenLimit')
      const hidden = { ...workspace, hiddenFields: JSON.stringify(merged), updatedAt: this.now() }
      await workspaces.update(hidden)
      return hidden
    })
  }

  private async workspace(id: string): Promise<Workspace> {
    const workspace = await this.deps.workspaces.get(id)
    if (!workspace) throw refusal('couldNotFindTheVesk')
    return workspace
  }

  private async get(id: string): Promise<TaskState> {
    const state = (await this.deps.states.list()).find(state => state.id === id)
    if (!state) throw refusal('stateMissing')
    return state
  }

  private async destination(from: TaskState, moveTo?: StateRef): Promise<string | null> {
    if (moveTo?.kind === 'todo') return null
    if (moveTo?.kind !== 'state') throw refusal('stateDestination')
    const target = await this.get(moveTo.id)
    if (target.id === from.id || target.workspaceId !== from.workspaceId) throw refusal('stateDestination')
    return target.id
  }

  private now(): string {
    return this.deps.clock.now().toISOString()
  }
}

/** The trimmed and checked name of a state, or of to-do or done. */
export function stateName(name: unknown): string {
  const trimmed = typeof name === 'string' ? name.trim() : ''
  if (!trimmed || [...trimmed].length > 40) throw refusal('stateName')
  return trimmed
}

function nameAvailable(workspace: Workspace, others: TaskState[], name: string): string {
  const clean = stateName(name)
  const key = stateNameKey(clean)
  const { todo, done } = reserved(workspace)
  if ([...todo, ...done, ...others.map(state => stateNameKey(state.name))].includes(key)) {
    throw refusal('stateDuplicate')
  }
  return clean
}

/** The names that states can't have. Without an own label, these are the usual ones in both languages. */
const reserved = ({ todoLabel, doneLabel }: Workspace) => ({
  todo: todoLabel === null ? ['할 일', 'to do'] : [stateNameKey(todoLabel)],
  done: doneLabel === null ? ['완료', 'done'] : [stateNameKey(doneLabel)],
})

const isLabel = (label: unknown): label is string | null => label === null || typeof label === 'string'

const isHideable = (name: unknown): boolean => (HIDEABLE_FIELDS as readonly unknown[]).includes(name)

function readNames(text: string | null): string[] {
  const names = parseJson(text)
  return Array.isArray(names) ? names.filter(isText) : []
}

const changed = () => refusal('theTaskStatusChangedReviewItBeforeTryingAgain')
