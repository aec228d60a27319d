import type { Queryable } from '#main/database/queryable.ts'
import type { Group } from '#shared/records/group.ts'

const COLUMNS = `id, name, sort_order AS sortOrder, created_at AS createdAt, updated_at AS updatedAt`

export class SqliteGroupRepo {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  list(): Promise<Group[]> {
    return this.db.getAll<Group>(
      `SELECT ${COLUMNS} FROM workspace_groups WHERE deleted_at IS NULL ORDER BY sort_order, created_at, id`,
    )
  }

  get(id: string): Promise<Group | null> {
    return this.db.getOptional<Group>(
      `SELECT ${COLUMNS} FROM workspace_groups WHERE id = ? AND deleted_at IS NULL`,
      [id],
    )
  }

  insert({ id, name, sortOrder, createdAt, updatedAt }: Group): Promise<void> {
    return this.db.execute(
      `INSERT INTO workspace_groups (id, name, sort_order, created_at, updated_at) VALUES (?, ?, ?, ?, ?)`,
      [id, name, sortOrder, createdAt, updatedAt],
    )
  }

  update({ id, name, updatedAt }: Group): Promise<void> {
    return this.db.execute(`UPDATE workspace_groups SET name = ?, updated_at = ? WHERE id = ?`, [
      name,
      updatedAt,
      id,
    ])
  }

  tombstone(id: string, at: string): Promise<void> {
    return this.db.execute(`UPDATE workspace_groups SET deleted_at = ?, updated_at = ? WHERE id = ?`, [
      at,
      at,
      id,
    ])
  }
}
