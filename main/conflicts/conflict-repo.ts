import type { Conflict } from '#shared/records/conflict.ts'
import type { Queryable } from '../database/queryable.ts'

export class SqliteConflictRepo {
  constructor(_db: Queryable) {}
  declare listOpen: () => Promise<Conflict[]>
  declare get: (id: string) => Promise<Conflict | null>
  declare resolve: (id: string, at: string) => Promise<void>
}
