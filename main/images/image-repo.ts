import type { Image } from '#shared/records/image.ts'
import type { Queryable } from '../database/queryable.ts'

export class SqliteImageRepo {
  constructor(_db: Queryable) {}
  declare get: (id: string) => Promise<Image | null>
  declare list: (workspaceId?: string, includeDeleted?: boolean) => Promise<Image[]>
  declare listTrash: () => Promise<Image[]>
  declare insertOrIgnore: (image: Image) => Promise<void>
  declare bin: (id: string, at: string) => Promise<Image>
  declare restore: (id: string, workspaceId: string, seenDeletedAt: string, at: string) => Promise<Image>
}
