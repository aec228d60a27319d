import type { Clock } from '#main/clock.ts'
import type { Transaction } from '#main/database/queryable.ts'
import type { SessionNameService } from '#main/sessions/session-name-service.ts'
import { unfilled } from '#main/unfilled.ts'
import type { Here, OpenResult, ResourceKind, Workspace, WorkspaceView } from '#shared/records/workspace.ts'
import type { ResourceOpener } from './desktop.ts'
import type { SqliteWorkspaceRepo } from './workspace-repository.ts'

export interface WorkspaceServiceDeps {
  workspaces: SqliteWorkspaceRepo
  clock: Clock
  opener: ResourceOpener
  transaction: Transaction
  here: Here
  sessionNames: SessionNameService
}

export class WorkspaceService {
  private readonly deps: WorkspaceServiceDeps

  constructor(deps: WorkspaceServiceDeps) {
    this.deps = deps
  }

  async list(): Promise<WorkspaceView[]> {
    return unfilled(this.deps)
  }

  async get(id: string): Promise<WorkspaceView> {
    return unfilled(id)
  }

  /** Gives a database that never held a vesk its first ones. */
  async seedDefaults(): Promise<void> {
    return unfilled()
  }

  async create(name: string): Promise<Workspace> {
    return unfilled(name)
  }

  async rename(id: string, name: string): Promise<WorkspaceView> {
    return unfilled(id, name)
  }

  async delete(id: string): Promise<void> {
    return unfilled(id)
  }

  async addResource(
    workspaceId: string,
    kind: ResourceKind,
    target: string,
    label: string,
  ): Promise<WorkspaceView> {
    return unfilled(workspaceId, kind, target, label)
  }

  async removeResource(workspaceId: string, resourceId: string): Promise<WorkspaceView> {
    return unfilled(workspaceId, resourceId)
  }

  async setResourceArgs(workspaceId: string, resourceId: string, args: string): Promise<WorkspaceView> {
    return unfilled(workspaceId, resourceId, args)
  }

  async bindResource(
    workspaceId: string,
    resourceId: string,
    localTarget: string | null,
  ): Promise<WorkspaceView> {
    return unfilled(workspaceId, resourceId, localTarget)
  }

  async setResourceOpenOnStart(workspaceId: string, resourceId: string, on: boolean): Promise<WorkspaceView> {
    return unfilled(workspaceId, resourceId, on)
  }

  async openResource(workspaceId: string, resourceId: string): Promise<OpenResult> {
    return unfilled(workspaceId, resourceId)
  }

  async openAll(workspaceId: string): Promise<OpenResult[]> {
    return unfilled(workspaceId)
  }
}
