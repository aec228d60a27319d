import type { Queryable } from '#main/database/queryable.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Image } from '#shared/records/image.ts'
import { readTagIds } from '#shared/records/tag-ids.ts'

/** The rows of uploaded pictures in this device's database; the picture data is elsewhere. */
export class SqliteImageRepo {
  private readonly db: Queryable

  constructor(db: Queryable) {
    this.db = db
  }

  /** The picture, live or in the trash. */
  async get(id: string): Promise<Image | null> {
    const [image] = await this.images(`SELECT ${COLUMNS} FROM images WHERE id = ?`, id)
    return image ?? null
  }

  /** The pictures of one vesk, or of all. */
  list(workspaceId?: string, includeDeleted = false): Promise<Image[]> {
    return this.images(
      `SELECT ${COLUMNS} FROM images
        WHERE (? IS NULL OR workspace_id = ?) AND (${BINNED} IS NULL OR ?)
        ORDER BY created_at, id`,
      workspaceId ?? null,
      workspaceId ?? null,
      includeDeleted ? 1 : 0,
    )
  }

  async ids(): Promise<string[]> {
    return (await this.db.getAll<{ id: string }>('SELECT id FROM images')).map(row => row.id)
  }

  listTrash(): Promise<Image[]> {
    return this.images(
      `SELECT ${COLUMNS} FROM images WHERE ${BINNED} IS NOT NULL ORDER BY ${BINNED} DESC, id`,
    )
  }

  /** Keeps an existing row: device sync or an edit may have written it after the upload began. */
  insertOrIgnore(image: Image): Promise<void> {
    return this.db.execute(
      `INSERT INTO images (
         id, workspace_id, storage_attempt, name, mime, width, height, bytes, created_at, updated_at, deleted_at,
         tag_ids
       ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT (id) DO NOTHING`,
      [
        image.id,
        image.workspaceId,
        image.storageAttempt,
        image.name,
        image.mime,
        image.width,
        image.height,
        image.bytes,
        image.createdAt,
        image.updatedAt,
        image.deletedAt,
        // The server's row has null. With '[]' here, the first change of tags would count as a conflict.
        image.tagIds.length ? JSON.stringify(image.tagIds) : null,
      ],
    )
  }

  /** Moves the picture to the trash; one that is already there keeps its deletion time. */
  bin(id: string, at: string): Promise<Image> {
    return this.db.transaction(async () => {
      const image = await this.get(id)
      if (!image) throw refusal('imageNotFound')
      if (image.deletedAt) return image

      await this.db.execute('UPDATE images SET deleted_at = ?, updated_at = ? WHERE id = ?', [at, at, id])
      return { ...image, deletedAt: at, updatedAt: at }
    })
  }

  /** Stores the deletion in the picture's own row, which the server needs to purge it. */
  settleBin(id: string, deletedAt: string): Promise<void> {
    return this.db.execute(
      'UPDATE images SET deleted_at = ?, updated_at = ? WHERE id = ? AND deleted_at IS NULL',
      [deletedAt, deletedAt, id],
    )
  }

  /** Restores the picture from the trash to its own vesk, or to any other once that one is deleted. */
  restore(id: string, workspaceId: string, seenDeletedAt: string, at: string): Promise<Image> {
    return this.db.transaction(async () => {
      const image = await this.get(id)
      if (!image?.deletedAt) throw refusal('imageNotInTrash')
      if (image.deletedAt !== seenDeletedAt) {
        throw refusal('trashChanged')
      }
      if (!(await this.hasVesk(workspaceId))) throw refusal('imageRestoreVesk')
      if (workspaceId !== image.workspaceId && (await this.hasVesk(image.workspaceId))) {
        throw refusal('imageRestoreElsewhere')
      }

      await this.db.execute(
        'UPDATE images SET workspace_id = ?, deleted_at = NULL, updated_at = ? WHERE id = ?',
        [workspaceId, at, id],
      )
      return { ...image, workspaceId, deletedAt: null, updatedAt: at }
    })
  }

  async hasVesk(id: string): Promise<boolean> {
    return !!(await this.db.getOptional('SELECT 1 FROM workspaces WHERE id = ? AND deleted_at IS NULL', [id]))
  }

  private async images(sql: string, ...params: (string | number | null)[]): Promise<Image[]> {
    const rows = await this.db.getAll<ImageRow>(sql, params)
    return rows.map(({ tag_ids, ...image }) => ({ ...image, tagIds: readTagIds(tag_ids) }))
  }
}

type ImageRow = Omit<Image, 'tagIds'> & { tag_ids: string | null }

/**
 * When the picture went to the trash. If another device deleted the vesk during the upload, only the vesk's
 * row has the time.
 */
const BINNED = `coalesce(deleted_at, (SELECT deleted_at FROM workspaces WHERE id = workspace_id))`

const COLUMNS = `id, workspace_id AS workspaceId, storage_attempt AS storageAttempt, name, mime, width, height,
  bytes, created_at AS createdAt, updated_at AS updatedAt, ${BINNED} AS deletedAt, tag_ids`
