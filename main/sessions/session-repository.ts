import type { Queryable } from '#main/database/queryable.ts'
import { unfilled } from '#main/unfilled.ts'
import type { Session, SessionAverage } from '#shared/records/session.ts'

/** The owner whose name its sessions carry. */
export type NameScope = { workspaceId: string } | { groupId: string }

export class SqliteSessionRepo {
  private readonly db: Queryable
  private readonly deviceId: string

  constructor(db: Queryable, deviceId: string) {
    this.db = db
    this.deviceId = deviceId
  }

  async get(id: string): Promise<Session | null> {
    return unfilled(this.db, this.deviceId, id)
  }

  async forTask(itemId: string): Promise<Session[]> {
    return unfilled(itemId)
  }

  /** The session running on this device. */
  async findActive(): Promise<Session | null> {
    return unfilled()
  }

  async findLastEnded(): Promise<Session | null> {
    return unfilled()
  }

  async listTrashed(): Promise<Session[]> {
    return unfilled()
  }

  async listActiveElsewhere(): Promise<Session[]> {
    return unfilled()
  }

  async insert(session: Session): Promise<void> {
    return unfilled(session)
  }

  async update(session: Session): Promise<void> {
    return unfilled(session)
  }

  async remove(id: string): Promise<void> {
    return unfilled(id)
  }

  /** Gives at most `limit` sessions of the owner its current name and answers their ids. */
  async renameSnapshots(scope: NameScope, name: string, limit: number): Promise<string[]> {
    return unfilled(scope, name, limit)
  }
}

export async function sessionAverage(db: Queryable, workspaceId: string): Promise<SessionAverage | null> {
  return unfilled(db, workspaceId)
}
