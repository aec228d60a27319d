import { t } from '#shared/language/translate.ts'
import { type Tag, tagGroups } from '#shared/records/tag.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { NoteViewConfig } from '../view/note-view.ts'
import { NOTE_PRESETS, TASK_PRESETS } from '../view/places.ts'
import { TASK_FILTERS, TASK_RANGES, TASK_SORTS, type TaskViewConfig } from '../view/task-view.ts'
import { displayTaskPriority } from '../view/vocabulary.ts'
import { NOTE_SORTS } from './ViewMenu.tsx'

export function whereLabel(where: string, workspaces: readonly WorkspaceView[]): string {
  if (where === 'all') return t('common.allVesk')
  if (where === 'none') return t('common.noVesk')
  return workspaces.find(({ id }) => id === where)?.name ?? t('itemsView.deletedVesk')
}

/** The page's title for an entry of the sidebar. */
export function placeTitle(
  place: string | null,
  kind: 'task' | 'note',
  workspaces: readonly WorkspaceView[],
  tags: readonly Tag[],
): string {
  if (place === null) return t(kind === 'task' ? 'common.tasks' : 'common.notes')
  const id = place.slice(place.indexOf(':') + 1)
  if (place.startsWith('tag:')) return tagName(id, tags) ?? t('tags.title')
  if (place.startsWith('vesk:')) return whereLabel(id, workspaces)
  return labelOf<string>(kind === 'task' ? TASK_PRESETS : NOTE_PRESETS, id)
}

/** The filters and the order of a task view, in one line. */
export function taskSummary(view: TaskViewConfig, where: string, tags: readonly Tag[]): string {
  const { layout, range, status = 'all', priority, sort = 'schedule', tag } = view
  return [
    where,
    layout !== 'board' && range !== 'all' && labelOf(TASK_RANGES, range),
    status !== 'all' && labelOf<string>(TASK_FILTERS, status),
    priority && (priority === 'none' ? t('taskViews.noPriority') : displayTaskPriority(priority)),
    labelOf(TASK_SORTS, sort),
    tag && tagName(tag, tags),
  ]
    .filter(Boolean)
    .join(' · ')
}

export const noteSummary = ({ sort, tag }: NoteViewConfig, where: string, tags: readonly Tag[]): string =>
  [where, labelOf(NOTE_SORTS, sort), tag && tagName(tag, tags)].filter(Boolean).join(' · ')

const tagName = (key: string, tags: readonly Tag[]) => tagGroups(tags).find(group => group.key === key)?.name

const labelOf = <Id extends string>(choices: readonly { id: Id; label: string }[], id: Id): string =>
  choices.find(choice => choice.id === id)?.label ?? ''
