import { type RefusalName, refusal } from '../language/refusal.ts'
import { NOTE_CATEGORIES } from './item.ts'
import { fieldsOf, isRecord, isText } from './reading.ts'

/** The choices of each setting, the usual one first. */
const TASK_VIEW = {
  layout: ['list', 'board', 'kanban'],
  group: ['none', 'period', 'vesk', 'section', 'status'],
  range: ['all', 'today', 'week'],
  sort: ['schedule', 'deadline', 'created', 'title'],
  status: ['all', 'open', 'todo', 'in_progress', 'waiting', 'done'],
} as const

const NOTE_VIEW = {
  layout: ['list', 'cards'],
  group: ['none', 'category', 'vesk'],
  category: ['all', 'none', ...NOTE_CATEGORIES],
  sort: ['created', 'updated', 'title'],
} as const

type Choices<Table extends Record<string, readonly string[]>> = {
  -readonly [Key in keyof Table]: Table[Key][number]
}

/** How a list of tasks is shown; `where` is 'all', 'none' (no vesk) or a vesk's id. */
export type TaskViewConfig = Choices<typeof TASK_VIEW> & { where: string }
/** How a list of notes is shown; `where` as for tasks. */
export type NoteViewConfig = Choices<typeof NOTE_VIEW> & { where: string }

/** The task list's current view; its priority filter can't be saved yet. */
export type TaskViewPrefs = Omit<TaskViewConfig, 'sort' | 'status'> &
  Partial<Pick<TaskViewConfig, 'sort' | 'status'>> & { priority?: string }
export type NoteViewPrefs = NoteViewConfig

export interface SavedView<Config = TaskViewConfig | NoteViewConfig> {
  id: string
  name: string
  config: Config
}

export function readTaskViewConfig(value: unknown): TaskViewConfig {
  const { layout, where, group, range, sort, status } = readConfig<TaskViewConfig>(
    value,
    TASK_VIEW,
    'couldNotReadTheTaskViewSettings',
  )
  return { layout, where, group, range, sort, status }
}

export function readNoteViewConfig(value: unknown): NoteViewConfig {
  const { layout, where, group, category, sort } = readConfig<NoteViewConfig>(
    value,
    NOTE_VIEW,
    'couldNotReadTheNoteViewSettings',
  )
  return { layout, where, group, category, sort }
}

/** A stored view; settings that a newer version wrote and this one doesn't know get their usual value. */
export const restoreTaskView = (value: unknown): TaskViewConfig => restoreConfig(value, TASK_VIEW)
export const restoreNoteView = (value: unknown): NoteViewConfig => restoreConfig(value, NOTE_VIEW)

/** The text under which a task view is stored. */
export function taskViewConfig(prefs: TaskViewPrefs): string {
  if (!isRecord(prefs)) throw refusal('couldNotReadTheTaskViewSettings')
  const { priority, ...config } = prefs
  if (priority !== undefined && priority !== 'all') {
    throw refusal('priorityConditionsCannotBeSavedInAViewYet')
  }
  const sort = config.sort ?? 'schedule'
  const status = config.status ?? 'all'
  return stored(readTaskViewConfig({ ...config, sort, status, version: 1 }))
}

/** The text under which a note view is stored. */
export function noteViewConfig(prefs: NoteViewPrefs): string {
  if (!isRecord(prefs)) throw refusal('couldNotReadTheNoteViewSettings')
  return stored(readNoteViewConfig({ ...prefs, version: 1 }))
}

const stored = (config: TaskViewConfig | NoteViewConfig) => JSON.stringify({ version: 1, ...config })

function restoreConfig<Config extends { where: string }>(
  value: unknown,
  choices: Record<string, readonly string[]>,
): Config {
  const stored = fieldsOf(value)
  const known = Object.entries(choices).map(([name, allowed]) => [
    name,
    allowed.includes(stored[name] as string) ? stored[name] : allowed[0],
  ])
  return { ...Object.fromEntries(known), where: isWhere(stored.where) ? stored.where : 'all' }
}

function readConfig<Config>(
  value: unknown,
  choices: Record<string, readonly string[]>,
  refused: RefusalName,
): Config {
  const readable =
    isRecord(value) &&
    value.version === 1 &&
    isWhere(value.where) &&
    Object.keys(value).length === Object.keys(choices).length + 2 &&
    Object.entries(choices).every(
      ([key, allowed]) => Object.hasOwn(value, key) && allowed.includes(value[key] as string),
    )
  if (!readable) throw refusal(refused)
  return value as Config
}

const isWhere = (value: unknown): value is string => isText(value) && /^[A-Za-z0-9_-]{1,128}$/.test(value)
