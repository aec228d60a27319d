import type { Queryable } from '#main/database/queryable.ts'
import { unfilled } from '#main/unfilled.ts'
import type { Resource, Workspace } from '#shared/records/workspace.ts'

export class SqliteWorkspaceRepo {
  private readonly db: Queryable
  private readonly deviceId: string

  constructor(db: Queryable, deviceId: string) {
    this.db = db
    this.deviceId = deviceId
  }

  async list(): Promise<Workspace[]> {
    return unfilled(this.db, this.deviceId)
  }

  async get(id: string): Promise<Workspace | null> {
    return unfilled(id)
  }

  /** Counts tombstones too. */
  async countAll(): Promise<number> {
    return unfilled()
  }

  async insert(workspace: Workspace): Promise<void> {
    return unfilled(workspace)
  }

  async update(workspace: Workspace): Promise<void> {
    return unfilled(workspace)
  }

  async tombstone(id: string, at: string): Promise<void> {
    return unfilled(id, at)
  }

  async insertResource(resource: Resource): Promise<void> {
    return unfilled(resource)
  }

  async updateResource(resource: Resource): Promise<void> {
    return unfilled(resource)
  }

  async deleteResource(id: string): Promise<void> {
    return unfilled(id)
  }
}
