import { t } from '#shared/language/translate.ts'
import type { TaskPriority } from '#shared/records/item.ts'
import { type NoteViewConfig, visibleNoteSelection, visibleNoteView } from './note-view.ts'
import type { Choice, TaskViewConfig } from './task-view.ts'

/**
 * The entries of the items sidebar. A place key names the entry that a view belongs to: "preset:", "tag:" or "vesk:"
 * with its id, or "vesk:none" for items without a vesk.
 */
export const TASK_PRESETS: (Choice & Required<Pick<TaskViewConfig, 'range'>> & { priority: Priority })[] = [
  { id: 'all', label: t('taskViews.allTasks'), range: 'all', priority: 'all' },
  { id: 'today', label: t('common.today'), range: 'today', priority: 'all' },
  { id: 'week', label: t('common.thisWeek'), range: 'week', priority: 'all' },
  { id: 'important', label: t('taskViews.importantTasks'), range: 'all', priority: 'high' },
]

export const NOTE_PRESETS: (Choice & Pick<NoteViewConfig, 'category' | 'sort'>)[] = [
  { id: 'all', label: t('itemsView.allNotes'), category: 'all', sort: 'created' },
  { id: 'updated', label: t('itemsView.recentlyEdited'), category: 'all', sort: 'updated' },
]

type Priority = TaskPriority | 'none' | 'all'

/** The view that an entry of the sidebar opens. Grouping and sorting stay as they are. */
export function taskPlaceView(
  { priority: _priority, tag: _tag, ...view }: TaskViewConfig,
  where: string,
  range: TaskViewConfig['range'] = 'all',
  priority: Priority = 'all',
): TaskViewConfig {
  return {
    ...view,
    where,
    range,
    status: 'all',
    ...(priority !== 'all' && { priority }),
    // The date board can't be limited to a range.
    layout: view.layout === 'board' && range !== 'all' ? 'list' : view.layout,
  }
}

export function taskPlace(view: TaskViewConfig): string | null {
  const { layout, where, range, status = 'all', priority = 'all', tag } = view
  if (status !== 'all' || (layout === 'board' && range !== 'all')) return null
  const unfiltered = range === 'all' && priority === 'all'
  if (tag) return where === 'all' && unfiltered ? `tag:${tag}` : null
  if (where !== 'all') return unfiltered ? `vesk:${where}` : null
  const preset = TASK_PRESETS.find(entry => entry.range === range && entry.priority === priority)
  return preset ? `preset:${preset.id}` : null
}

export const notePlaceView = (
  { tag: _tag, ...view }: NoteViewConfig,
  where: string,
  category: NoteViewConfig['category'] = 'all',
  sort: NoteViewConfig['sort'] = 'updated',
): NoteViewConfig => visibleNoteView({ ...view, where, category, sort })

export function notePlace(view: NoteViewConfig): string | null {
  const { where, category, sort, tag } = visibleNoteSelection(view)
  if (tag) return where === 'all' ? `tag:${tag}` : null
  if (where !== 'all') return category === 'all' && sort === 'updated' ? `vesk:${where}` : null
  const preset = NOTE_PRESETS.find(entry => entry.category === category && entry.sort === sort)
  return preset ? `preset:${preset.id}` : null
}
