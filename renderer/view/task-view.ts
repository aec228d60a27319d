import { t } from '#shared/language/translate.ts'
import { isPriority, type TaskPriority } from '#shared/records/item.ts'
import type { TaskViewConfig as SavedTaskView } from '#shared/records/saved-view.ts'
import { displayTaskPriority, displayTaskStatus } from './vocabulary.ts'
import { remember, remembered } from './window-storage.ts'

/**
 * What the tasks page shows, as this window stores it. `where` is "all", "none" (no vesk) or a vesk's id. Absent
 * fields filter nothing and sort by schedule. Saved views have neither priority nor tag.
 */
export type TaskViewConfig = Omit<SavedTaskView, 'sort' | 'status'> &
  Partial<Pick<SavedTaskView, 'sort' | 'status'>> & { priority?: TaskPriority | 'none'; tag?: string }

export const DEFAULT_TASK_VIEW: TaskViewConfig = { layout: 'list', where: 'all', group: 'none', range: 'all' }

/** An entry of a menu. */
export interface Choice<Id extends string = string> {
  id: Id
  label: string
}

export const TASK_LAYOUTS: Choice<SavedTaskView['layout']>[] = [
  { id: 'board', label: t('taskViews.dateBoard') },
  { id: 'list', label: t('taskViews.list') },
  { id: 'kanban', label: t('taskViews.kanban') },
]

export const TASK_RANGES: Choice<SavedTaskView['range']>[] = [
  { id: 'all', label: t('taskViews.all') },
  { id: 'today', label: t('common.today') },
  { id: 'week', label: t('common.thisWeek') },
]

export const TASK_GROUPINGS: Choice<SavedTaskView['group']>[] = [
  { id: 'none', label: t('common.noGrouping') },
  { id: 'period', label: t('taskViews.byDate') },
  { id: 'vesk', label: t('common.byVesk') },
  { id: 'section', label: t('taskViews.bySection') },
  { id: 'status', label: t('taskViews.byStatus') },
]

export const TASK_SORTS: Choice<SavedTaskView['sort']>[] = [
  { id: 'schedule', label: t('taskViews.schedule') },
  { id: 'deadline', label: t('taskViews.deadline') },
  { id: 'created', label: t('common.newestCreated') },
  { id: 'title', label: t('common.title2') },
]

export const TASK_FILTERS: Choice<Exclude<SavedTaskView['status'], 'waiting'>>[] = [
  { id: 'all', label: t('taskViews.allStatuses') },
  { id: 'open', label: t('taskViews.incomplete') },
  { id: 'todo', label: displayTaskStatus('todo') },
  { id: 'in_progress', label: displayTaskStatus('in_progress') },
  { id: 'done', label: displayTaskStatus('done') },
]

export const TASK_PRIORITY_FILTERS: Choice<TaskPriority | 'none' | 'all'>[] = [
  { id: 'all', label: t('taskViews.allPriorities') },
  { id: 'high', label: displayTaskPriority('high') },
  { id: 'medium', label: displayTaskPriority('medium') },
  { id: 'low', label: displayTaskPriority('low') },
  { id: 'none', label: displayTaskPriority('none') },
]

const STORED = 'orvanel.taskView.v1'

export const readTaskView = (): TaskViewConfig => decodeTaskView(remembered(STORED))

export function saveTaskView({ priority, ...view }: TaskViewConfig): void {
  const status = view.status && current(view.status)
  remember(STORED, JSON.stringify({ version: 1, ...view, status, priority }))
}

/** Reads a stored task view. If any field is invalid, returns the default view. */
export function decodeTaskView(text: string | null | undefined): TaskViewConfig {
  if (!text || text.length > 1000) return DEFAULT_TASK_VIEW
  try {
    return readView(JSON.parse(text)) ?? DEFAULT_TASK_VIEW
  } catch {
    return DEFAULT_TASK_VIEW
  }
}

function readView(value: unknown): TaskViewConfig | null {
  if (typeof value !== 'object' || value === null) return null
  const { version, layout, where, group, range, sort, status, priority, tag } = value as Record<
    string,
    unknown
  >
  const readable =
    version === 1 &&
    isText(where, 200) &&
    offers(TASK_LAYOUTS, layout) &&
    offers(TASK_GROUPINGS, group) &&
    offers(TASK_RANGES, range) &&
    (sort === undefined || offers(TASK_SORTS, sort)) &&
    (status === undefined || status === 'waiting' || offers(TASK_FILTERS, status)) &&
    (priority === undefined || priority === 'none' || isPriority(priority)) &&
    (tag === undefined || isText(tag, 100))
  if (!readable) return null
  return {
    layout,
    where,
    group,
    range,
    ...(sort && { sort }),
    ...(status && { status: current(status) }),
    ...(priority && { priority }),
    ...(tag && { tag }),
  }
}

const offers = <Id extends string>(choices: Choice<Id>[], value: unknown): value is Id =>
  choices.some(({ id }) => id === value)

const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length >= 1 && value.length <= longest

const current = (status: SavedTaskView['status']) => (status === 'waiting' ? 'in_progress' : status)

/** Equal for views that show the same tasks in the same way. */
export const taskViewFingerprint = (view: TaskViewConfig): string =>
  JSON.stringify([
    view.layout,
    view.where,
    view.group,
    view.range,
    view.sort ?? 'schedule',
    current(view.status ?? 'all'),
    view.priority ?? 'all',
    view.tag ?? '',
  ])

/** The key under which the items page stores this view's scroll position. */
export function viewKey(view: TaskViewConfig): string {
  const filters = [view.status ?? 'all', view.sort ?? 'schedule', view.priority ?? 'all']
  if (view.tag) filters.push(`tag:${view.tag}`)
  // The date board has neither range nor groups.
  const screen =
    view.layout === 'board' ? ['board', view.where] : [view.layout, view.where, view.range, view.group]
  return [...screen, ...filters].join('|')
}
