import { t } from '#shared/language/translate.ts'
import type { Item, TaskPriority } from '#shared/records/item.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { type Tag, type TagGroup, tagGroups } from '#shared/records/tag.ts'
import { shareTag } from '#shared/records/tag-ids.ts'
import {
  HIDEABLE_FIELDS,
  type HideableField,
  liveState,
  type StateRef,
  type TaskState,
} from '#shared/records/task-state.ts'
import type { Workspace } from '#shared/records/workspace.ts'

/** A task's status for filters and boards across vesks: all of a vesk's own states count as "in progress". */
export type TaskStatus = 'todo' | 'in_progress' | 'done'

/** "waiting" occurs only in old saved views. */
export const displayTaskStatus = (status: TaskStatus | 'waiting'): string => t(`taskStatus.${status}`)

export const displayTaskPriority = (priority: TaskPriority | 'none' | null): string =>
  t(`taskPriority.${priority ?? 'none'}`)

export const stateRefKey = (ref: StateRef): string => (ref.kind === 'state' ? `state:${ref.id}` : ref.kind)

export const progressLabel = (item: ItemSummary, states: readonly TaskState[]): string | null =>
  liveState(item, states)?.name ?? null

/** A repeating task that is done can't be reopened: its next occurrence has begun. */
export const statusLocked = (item: Pick<Item, 'done' | 'recur'>): boolean => item.done && item.recur !== null

export const RECUR_LOCKED = t('taskViews.todaySCompletionOfARecurringTaskCannotBe')

/** The displayed fields, sent with a status change so that a conflicting change is detected. */
export const statusSeen = (item: ItemSummary) => ({
  kind: item.kind,
  workspaceId: item.workspaceId,
  stateId: item.stateId ?? null,
  done: item.done,
  completedAt: item.completedAt,
  recur: item.recur,
  dueDate: item.dueDate,
})

export const tagsFor = (item: Pick<Item, 'tagIds'>, tags: readonly Tag[]): TagGroup[] =>
  tagGroups(tags).filter(({ ids }) => shareTag(ids, item.tagIds))

/** The task fields that a vesk hides. An invalid list hides nothing. */
export function hiddenFields(workspace?: Pick<Workspace, 'hiddenFields'> | null): Set<HideableField> {
  try {
    const names: unknown = JSON.parse(workspace?.hiddenFields ?? '[]')
    if (!Array.isArray(names) || names.some(name => typeof name !== 'string')) return new Set()
    return new Set(HIDEABLE_FIELDS.filter(field => names.includes(field)))
  } catch {
    return new Set()
  }
}
