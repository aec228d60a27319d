import type { Queryable } from '#main/database/queryable.ts'
import type { VeskCardKind } from '#shared/records/vesk-card.ts'

/** The position of one card on its board; the card's content has its own row elsewhere. */
export interface VeskCardRow {
  id: string
  workspaceId: string
  kind: VeskCardKind
  refId: string | null
  position: string
  createdAt: string
  updatedAt: string
  deletedAt: string | null
}

export class SqliteVeskCardRepo {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  /** The cards of one vesk, or of all, in no particular order. */
  list(workspaceId?: string, includeDeleted = false): Promise<VeskCardRow[]> {
    return this.db.getAll<VeskCardRow>(
      `SELECT id, workspace_id AS workspaceId, kind, ref_id AS refId, position, created_at AS createdAt,
              updated_at AS updatedAt, deleted_at AS deletedAt
         FROM vesk_cards
        WHERE (? IS NULL OR workspace_id = ?) AND (deleted_at IS NULL OR ?)`,
      [workspaceId ?? null, workspaceId ?? null, includeDeleted ? 1 : 0],
    )
  }

  insert(row: VeskCardRow): Promise<void> {
    return this.db.execute(
      `INSERT INTO vesk_cards (id, workspace_id, kind, ref_id, position, created_at, updated_at, deleted_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      [
        row.id,
        row.workspaceId,
        row.kind,
        row.refId,
        row.position,
        row.createdAt,
        row.updatedAt,
        row.deletedAt,
      ],
    )
  }

  position(id: string, position: string, at: string): Promise<void> {
    return this.db.execute(
      'UPDATE vesk_cards SET position = ?, updated_at = ? WHERE id = ? AND deleted_at IS NULL',
      [position, at, id],
    )
  }

  tombstone(id: string, at: string): Promise<void> {
    return this.db.execute(
      'UPDATE vesk_cards SET deleted_at = ?, updated_at = ? WHERE id = ? AND deleted_at IS NULL',
      [at, at, id],
    )
  }
}
