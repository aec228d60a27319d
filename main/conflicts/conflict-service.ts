import type { Clock } from '#main/clock.ts'
import type { Transaction } from '#main/database/queryable.ts'
import type { SqliteItemRepo } from '#main/items/item-repository.ts'
import type { ItemService } from '#main/items/item-service.ts'
import type { ConflictView } from '#shared/records/conflict.ts'
import type { Item } from '#shared/records/item.ts'
import type { SqliteConflictRepo } from './conflict-repository.ts'

export interface ConflictDeps {
  conflicts: SqliteConflictRepo
  items: Pick<ItemService, 'revive'>
  itemRepo: SqliteItemRepo
  workspaces: { get(id: string): Promise<{ name: string } | null> }
  clock: Clock
  transaction: Transaction
  deviceId: string
}

export class ConflictService {
  constructor(_deps: ConflictDeps) {}
  declare list: () => Promise<ConflictView[]>
  declare resolve: (id: string) => Promise<void>
  declare restoreItem: (id: string) => Promise<Item>
}
