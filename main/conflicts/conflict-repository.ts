import type { Queryable } from '#main/database/queryable.ts'
import type { Conflict } from '#shared/records/conflict.ts'

export class SqliteConflictRepo {
  constructor(_db: Queryable) {}
  declare listOpen: () => Promise<Conflict[]>
  declare get: (id: string) => Promise<Conflict | null>
  declare resolve: (id: string, at: string) => Promise<void>
}
