import type { Clock } from '#main/clock.ts'
import type { Transaction } from '#main/database/queryable.ts'
import type { SqliteItemRepo } from '#main/items/item-repository.ts'
import type { ItemService } from '#main/items/item-service.ts'
import { firstPlainLine } from '#shared/body/plain-text.ts'
import { refusal } from '#shared/language/refusal.ts'
import { type Conflict, type ConflictView, isRefused } from '#shared/records/conflict.ts'
import { type Item, isNoteCategory, UNTITLED } from '#shared/records/item.ts'
import { isUuid } from '#shared/records/reading.ts'
import { MAX_TAGS_OF_A_ROW, readTagIds } from '#shared/records/tag-ids.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import type { SqliteConflictRepo } from './conflict-repository.ts'

export interface ConflictDeps {
  conflicts: SqliteConflictRepo
  items: Pick<ItemService, 'revive'>
  itemRepo: SqliteItemRepo
  workspaces: { get(id: string): Promise<Vesk | null>; list(): Promise<Vesk[]> }
  clock: Clock
  transaction: Transaction
  deviceId: string
}

type Vesk = Pick<Workspace, 'id' | 'name'>
type Row = Record<string, unknown>

/** Columns that the app derives from other rows, or from an order on the screen. */
const DERIVED = ['sessions.workspace_id', 'sessions.workspace_name', 'vesk_cards.position']

/** Edits of two devices that overlap, until the user has resolved them. */
export class ConflictService {
  private readonly deps: ConflictDeps

  constructor(deps: ConflictDeps) {
    this.deps = deps
  }

  async list(): Promise<ConflictView[]> {
    const { conflicts, itemRepo, workspaces, deviceId } = this.deps
    const open = await conflicts.listOpen()
    const items = await itemRepo.getAll(open.filter(of('items')).map(conflict => conflict.rowId))
    const vesks = open.some(of('workspaces')) ? await workspaces.list() : []
    const stored = await conflicts.storedRows(open)
    return open.map(conflict => ({
      ...conflict,
      ...describe(conflict, items, vesks),
      stored: withText(conflict, stored.get(conflict.id) ?? null),
      fromThisDevice: conflict.deviceId === deviceId,
    }))
  }

  /**
   * Resolves conflicts that don't concern the user: a vesk renamed on two devices would otherwise cause one
   * for each of its past sessions.
   */
  async acknowledgeDerived(): Promise<void> {
    const { conflicts } = this.deps
    await conflicts.resolveOver(DERIVED, this.stamp())
    // Each save of a note that was deleted elsewhere is refused on its own, and the last one has the latest text.
    const refused = (await conflicts.listOpen()).filter(isRefused)
    for (const [index, conflict] of refused.entries()) {
      const isOutdated = refused.slice(index + 1).some(later => supersedes(later, conflict))
      if (isOutdated) await conflicts.resolve(conflict.id, this.stamp())
    }
  }

  resolve(id: string): Promise<void> {
    const { conflicts, transaction } = this.deps
    return transaction(async () => {
      if (!(await conflicts.get(id))) throw refusal('conflictMissing')
      await conflicts.resolve(id, this.stamp())
    })
  }

  /** Creates a new item from the last known data of a deleted one, and resolves the conflict. */
  restoreItem(id: string): Promise<Item> {
    const { conflicts, items, transaction } = this.deps
    return transaction(async () => {
      const conflict = await conflicts.get(id)
      if (!conflict) throw refusal('conflictMissing')
      if (conflict.resolvedAt) throw refusal('conflictResolved')
      if (conflict.tableName !== 'items') throw refusal('conflictNotItem')

      const stored = (await conflicts.storedRows([conflict])).get(id)
      // A refused write was never in the row.
      const hasLatest = !isRefused(conflict) && hasText(stored)
      const row = { ...conflict.theirs, ...conflict.mine, ...(hasLatest ? stored : null) }
      const text = (column: string) => (typeof row[column] === 'string' ? row[column] : null)
      const workspaceId = text('workspace_id')
      const noteCategory = text('note_category')
      const kind = row.kind === 'note' ? 'note' : 'task'
      const firstLine = () => firstPlainLine({ body: text('body'), bodyDoc: text('body_doc') })
      const item = await items.revive({
        kind,
        noteCategory: isNoteCategory(noteCategory) ? noteCategory : null,
        // Only a note can lack a title.
        title: text('title')?.trim() || (kind === 'task' && firstLine()) || '',
        body: text('body'),
        bodyDoc: text('body_doc'),
        workspaceId: workspaceId && (await this.deps.workspaces.get(workspaceId)) ? workspaceId : null,
        sectionId: text('section_id'),
        deadlineDate: text('deadline_date'),
        dueDate: text('due_date'),
        horizon: text('horizon'),
        startTime: text('start_time'),
        endTime: text('end_time'),
        recur: text('recur'),
        stateId: text('state_id'),
        tagIds: readTagIds(row.tag_ids).filter(isUuid).slice(0, MAX_TAGS_OF_A_ROW),
        priority: text('priority'),
        noteOrigin: row.note_origin,
      })
      await conflicts.resolve(id, this.stamp())
      return item
    })
  }

  private stamp(): string {
    return this.deps.clock.now().toISOString()
  }
}

/** Whether a device wrote the same columns of the same row again, and the row wasn't restored in between. */
const supersedes = (later: Conflict, { tableName, rowId, deviceId, fields, theirs }: Conflict): boolean =>
  later.tableName === tableName &&
  later.rowId === rowId &&
  later.deviceId === deviceId &&
  later.theirs?.deleted_at === theirs?.deleted_at &&
  fields.length > 0 &&
  fields.every(field => field in later.mine)

/** False for a purged item. */
const hasText = (stored?: Row | null) => Boolean(stored?.title || stored?.body || stored?.body_doc)

/** Gives a purged item the text that it gets when it is restored, so that the user sees which one that is. */
function withText(conflict: Conflict, stored: Row | null): Row | null {
  if (conflict.tableName !== 'items' || !stored?.deleted_at || hasText(stored) || isRefused(conflict))
    return stored
  const { title, body, body_doc } = { ...conflict.theirs, ...conflict.mine }
  return { ...stored, title, body, body_doc }
}

const of = (tableName: string) => (conflict: Conflict) => conflict.tableName === tableName

/** The name of the row in conflict, and whether it exists among the items and vesks of this device. */
function describe(conflict: Conflict, items: Item[], vesks: Vesk[]): Pick<ConflictView, 'subject' | 'alive'> {
  const { tableName, rowId } = conflict
  if (tableName === 'items') {
    const item = items.find(({ id }) => id === rowId)
    const body = item ?? { body: held(conflict, 'body'), bodyDoc: held(conflict, 'body_doc') }
    const subject = item?.title || held(conflict, 'title') || firstPlainLine(body) || UNTITLED
    return { subject, alive: !!item }
  }
  if (tableName === 'workspaces') {
    const vesk = vesks.find(({ id }) => id === rowId)
    return { subject: vesk?.name || held(conflict, 'name') || '베스크', alive: !!vesk }
  }
  const { column, name } = SUBJECTS[tableName] ?? { name: tableName }
  return { subject: (column && held(conflict, column)) || name, alive: false }
}

/** The column in which each table stores a row's name, and the text for a row without one. */
const SUBJECTS: Record<string, { column?: string; name: string }> = {
  task_states: { column: 'name', name: '작업 상태' },
  tags: { column: 'name', name: '태그' },
  images: { column: 'name', name: '이미지' },
  vesk_cards: { name: '카드 순서' },
  task_timeboxes: { name: '작업 계획 블록' },
  task_sections: { column: 'name', name: '섹션' },
  note_views: { column: 'name', name: '노트 보기' },
  task_views: { column: 'name', name: '작업 보기' },
  rhythms: { column: 'name', name: '리듬' },
  workspace_groups: { column: 'name', name: '그룹' },
  resources: { column: 'label', name: '자원' },
  sessions: { column: 'workspace_name', name: '세션' },
  item_completions: { name: '완료 표시' },
}

/** A text in the conflict: that of the losing write or, if it lacked the column, of the other device. */
function held({ mine, theirs }: Conflict, column: string): string | null {
  const value = mine[column] ?? theirs?.[column]
  return typeof value === 'string' && value.trim() ? value : null
}
