import { type MessageKey, t } from '#shared/language/translate.ts'
import type { Conflict } from '#shared/records/conflict.ts'
import { when } from '../view/days.ts'

/** A column without a label is shown by its own name. */
export const fieldLabel = (column: string): string => labelOf(FIELDS, column)

/** The kind of the conflict's record: a task, a note, a vesk … */
export function kindLabel({ tableName, mine, theirs }: Conflict): string {
  const kind = tableName === 'items' ? (mine.kind ?? theirs?.kind) : null
  if (kind === 'note') return t('common.note')
  if (kind === 'task') return t('common.task')
  return labelOf(TABLES, tableName)
}

export const timeLabel = (createdAt: string): string =>
  Number.isNaN(Date.parse(createdAt)) ? createdAt : when(createdAt)

const labelOf = (labels: Labels, name: string) => {
  const key = labels.get(name)
  return key ? t(key) : name
}

const labels = <Key extends MessageKey>(keys: Record<string, Key>) => new Map(Object.entries(keys))

type Labels = typeof FIELDS | typeof TABLES

const FIELDS = labels({
  config: 'conflictPane.viewSettings',
  title: 'common.title',
  body: 'common.content',
  workspace_id: 'common.vesk',
  note_category: 'common.noteCategory',
  priority: 'common.priority',
  section_id: 'common.taskSection',
  group_id: 'conflictPane.group',
  segments: 'common.timeAllocation',
  due_date: 'conflictPane.deadline',
  horizon: 'common.horizon',
  start_time: 'common.start',
  end_time: 'conflictPane.end',
  recur: 'common.repeat',
  kind: 'conflictPane.type',
  done: 'common.done',
  deleted_at: 'common.delete',
  name: 'common.name',
  rhythm: 'conflictPane.previousVeskRhythm',
  beats: 'conflictPane.beats',
  repeat: 'common.repeat',
  advance: 'conflictPane.advance',
  sort_order: 'conflictPane.order',
  target: 'conflictPane.target',
  label: 'conflictPane.label',
  args: 'common.arguments',
  open_on_start: 'conflictPane.openOnStart',
  log: 'conflictPane.log',
  state_id: 'common.status',
  progress: 'states.legacy',
  tag_ids: 'tags.title',
  hidden_fields: 'fields.title',
  todo_label: 'taskStatus.todo',
  done_label: 'taskStatus.done',
  status: 'common.status',
  stopped_at: 'common.end',
})

const TABLES = labels({
  note_views: 'common.noteView',
  vesk_cards: 'veskBoard.cardOrder',
  task_views: 'common.taskView',
  rhythms: 'common.rhythm',
  workspace_groups: 'conflictPane.group',
  workspaces: 'common.vesk',
  resources: 'common.resource',
  items: 'common.item',
  item_completions: 'common.done',
  sessions: 'conflictPane.session',
  images: 'images.title',
  task_states: 'states.title',
  tags: 'tags.title',
})
