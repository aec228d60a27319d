import type { VeskCardService } from '#main/board/vesk-card-service.ts'
import type { Clock } from '#main/clock.ts'
import type { Transaction } from '#main/database/queryable.ts'
import type { Item } from '#shared/records/item.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { SqliteItemRepo } from './item-repository.ts'

export interface ItemDeps {
  items: SqliteItemRepo
  /** The live vesks. */
  workspaces: {
    get(id: string): Promise<{ id: string } | null>
    list(): Promise<{ id: string }[]>
  }
  /** The live task states of every vesk; refuses until their first snapshot has arrived on this profile. */
  states?: () => Promise<TaskState[]>
  /** A getter, since the board's cards are made after the items and themselves need them. */
  cards?: () => VeskCardService
  clock: Clock
  transaction: Transaction
}

/** What becomes a new item without being read like a typed line. */
export type ReviveInput = Pick<
  Item,
  'kind' | 'title' | 'body' | 'workspaceId' | 'dueDate' | 'horizon' | 'startTime' | 'endTime' | 'recur'
> & {
  bodyDoc?: string | null
  noteCategory?: string | null
  sectionId?: string | null
  deadlineDate?: string | null
  stateId?: string | null
  tagIds?: string[]
  priority?: string | null
  noteOrigin?: unknown
}
