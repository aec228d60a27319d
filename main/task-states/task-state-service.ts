import type { Clock } from '#main/clock.ts'
import type { Transaction } from '#main/database/queryable.ts'
import { unfilled } from '#main/unfilled.ts'
import type { SqliteWorkspaceRepo } from '#main/vesks/workspace-repository.ts'
import type { StateRef, TaskState } from '#shared/records/task-state.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import type { SqliteTaskStateRepo } from './task-state-repository.ts'

export interface TaskStateServiceDeps {
  states: SqliteTaskStateRepo
  workspaces: Pick<SqliteWorkspaceRepo, 'get' | 'update'>
  clock: Clock
  transaction: Transaction
}

export interface StateRemoval {
  seen: Pick<TaskState, 'name' | 'sortOrder' | 'updatedAt'>
  /** Where the state's open tasks go. */
  moveTo: Exclude<StateRef, { kind: 'done' }>
}

export interface EndLabels {
  todo: string | null
  done: string | null
}

export class TaskStateService {
  private readonly deps: TaskStateServiceDeps

  constructor(deps: TaskStateServiceDeps) {
    this.deps = deps
  }

  list(workspaceId?: string): Promise<TaskState[]> {
    return this.deps.states.list(workspaceId)
  }

  async create(workspaceId: string, name: string): Promise<TaskState> {
    return unfilled(workspaceId, name)
  }

  async rename(id: string, name: string, seen: string): Promise<TaskState> {
    return unfilled(id, name, seen)
  }

  /** `seen`: the ids of the vesk's states in the order the caller was showing. */
  async move(id: string, direction: -1 | 1, seen: string[]): Promise<void> {
    return unfilled(id, direction, seen)
  }

  async remove(id: string, input: StateRemoval): Promise<void> {
    return unfilled(id, input)
  }

  /** An empty label returns to the usual name. */
  async setLabels(workspaceId: string, labels: EndLabels & { seen: EndLabels }): Promise<Workspace> {
    return unfilled(workspaceId, labels)
  }

  async setHiddenFields(workspaceId: string, fields: string[], seen: string | null): Promise<Workspace> {
    return unfilled(workspaceId, fields, seen)
  }
}
