import { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { TaskState } from '#shared/records/task-state.ts'

export const STATES_SNAPSHOT_KEY = 'sync:task-states:v1'

/**
 * Every call refuses until the task states have first been downloaded: before that, an empty table would look
 * like a vesk without states.
 */
export class SqliteTaskStateRepo {
  private readonly db: Queryable
  private readonly kv: SqliteKvRepo
  private readonly synced: () => boolean

  constructor(db: Queryable, synced: () => boolean) {
    this.db = db
    this.kv = new SqliteKvRepo(db)
    this.synced = synced
  }

  async list(workspaceId?: string, includeDeleted = false): Promise<TaskState[]> {
    await this.requireSnapshot()
    return this.db.getAll<TaskState>(
      `SELECT id, workspace_id AS workspaceId, name, sort_order AS sortOrder,
              created_at AS createdAt, updated_at AS updatedAt, deleted_at AS deletedAt
         FROM task_states
        WHERE (? OR workspace_id = ?) AND (? OR deleted_at IS NULL)
        ORDER BY sort_order, id`,
      [workspaceId ? 0 : 1, workspaceId ?? null, includeDeleted ? 1 : 0],
    )
  }

  async put({ id, workspaceId, name, sortOrder, createdAt, updatedAt, deletedAt }: TaskState): Promise<void> {
    await this.requireSnapshot()
    await this.db.execute(
      `INSERT INTO task_states (id, workspace_id, name, sort_order, created_at, updated_at, deleted_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET name = excluded.name, sort_order = excluded.sort_order,
         updated_at = excluded.updated_at, deleted_at = excluded.deleted_at`,
      [id, workspaceId, name, sortOrder, createdAt, updatedAt, deletedAt],
    )
  }

  private async requireSnapshot(): Promise<void> {
    if ((await this.kv.get(STATES_SNAPSHOT_KEY)) === '1') return
    if (!this.synced()) throw refusal('taskStatesSyncing')
    await this.kv.set(STATES_SNAPSHOT_KEY, '1')
  }
}
