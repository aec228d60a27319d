import type { SqlValue } from '#main/database/queryable.ts'
import { readTaskIntervals } from '#main/sessions/session-reader.ts'
import { refusalText } from '#shared/language/refusal.ts'
import { isNoteCategory, TASK_PRIORITIES } from '#shared/records/item.ts'
import { isText, isUuid } from '#shared/records/reading.ts'
import { readNoteViewConfig, readTaskViewConfig } from '#shared/records/saved-view.ts'
import type { Session } from '#shared/records/session.ts'

export type Row = Record<string, SqlValue>

/** The tables that are taken over, in the order of their inserts. */
export const ADOPTION_TABLES = [
  'workspaces',
  'resources',
  'task_views',
  'note_views',
  'task_sections',
  'task_states',
  'tags',
  'items',
  'images',
  'vesk_cards',
  'task_timeboxes',
  'item_completions',
  'sessions',
  'calendar_sync',
] as const

export type AdoptionTable = (typeof ADOPTION_TABLES)[number]
export type RootRows = Record<AdoptionTable, Row[]>

/** The reason why the server would refuse these rows, or undefined when it would accept them. */
export function validateRootRows(rows: RootRows): string | undefined {
  const liveTags = rows.tags.filter(isLive)
  if (liveTags.length > 200) return invalid('tags', 1, refusalText('adoptionTags'))
  for (const vesk of rows.workspaces) {
    const refused = validateStates(vesk, rows.task_states.filter(isLive))
    if (refused) return refused
  }
  const known = knownRows(rows)
  for (const table of ADOPTION_TABLES) {
    for (const { why, ok } of RULES[table]) {
      const refused = rows[table].filter(row => !ok(row, known)).length
      if (refused) return invalid(table, refused, why)
    }
  }
  return undefined
}

function validateStates(vesk: Row, liveStates: Row[]): string | undefined {
  const states = liveStates.filter(state => state.workspace_id === vesk.id)
  if (!isLive(vesk) && states.length)
    return invalid('task_states', states.length, refusalText('adoptionDeadVeskStates'))
  if (states.length > 10) return invalid('task_states', states.length, refusalText('adoptionStates'))
  const todo = vesk.todo_label === null ? ['할 일', 'to do'] : [key(vesk.todo_label)]
  const done = vesk.done_label === null ? ['완료', 'done'] : [key(vesk.done_label)]
  if (todo.some(name => done.includes(name)))
    return invalid('workspaces', 1, refusalText('adoptionEndNamesEqual'))
  const names = states.map(state => key(state.name))
  if (new Set([...todo, ...done, ...names]).size < todo.length + done.length + names.length) {
    return invalid('task_states', 1, refusalText('stateDuplicate'))
  }
  return undefined
}

const invalid = (table: string, count: number, why: string) =>
  refusalText('adoptionRefused', { table, count, why })

interface Known {
  workspaces: Set<SqlValue>
  items: Set<SqlValue>
  sessions: Set<SqlValue>
  states: Map<SqlValue, Row>
}

function knownRows(rows: RootRows): Known {
  const ids = (table: AdoptionTable) => new Set(rows[table].map(({ id }) => id!).filter(isUuid))
  return {
    workspaces: ids('workspaces'),
    items: ids('items'),
    sessions: ids('sessions'),
    states: new Map(rows.task_states.map(state => [state.id!, state])),
  }
}

interface AdoptionRule {
  why: string
  ok(row: Row, known: Known): boolean
}

const rule = (why: string, ok: AdoptionRule['ok']): AdoptionRule => ({ why, ok })
const id = rule('id', row => isUuid(row.id))
const inVesk = rule('workspace_id', (row, { workspaces }) => workspaces.has(row.workspace_id!))
const inVeskOrNone = rule(
  'workspace_id',
  (row, { workspaces }) => row.workspace_id === null || workspaces.has(row.workspace_id!),
)
const ofItem = rule('item_id', (row, { items }) => items.has(row.item_id!))
const time = (column: 'start_time' | 'end_time') =>
  rule(column, row => row[column] === null || matches(row[column], /^\d\d:\d\d$/))

const savedView = (read: (value: unknown) => { where: string }): AdoptionRule[] => [
  id,
  rule('name', row => hasLength(row.name, 120, text => text.length)),
  rule(refusalText('adoptionColumns'), row => isFilled(row.created_at) && isFilled(row.updated_at)),
  rule(refusalText('adoptionView'), ({ config }, { workspaces }) => {
    if (!isText(config) || Buffer.byteLength(config) > 4096) return false
    return succeeds(() => {
      const { where } = read(JSON.parse(config))
      return where === 'all' || where === 'none' || workspaces.has(where)
    })
  }),
]

const RULES: Record<AdoptionTable, AdoptionRule[]> = {
  workspaces: [
    id,
    rule(refusalText('adoptionEndNames'), row =>
      [row.todo_label, row.done_label].every(label => label === null || isName(label)),
    ),
    rule(refusalText('adoptionHidden'), row => validJsonList(row.hidden_fields, 'plain')),
    rule(
      refusalText('adoptionColumns'),
      row => isFilled(row.name) && isFilled(row.created_at) && isFilled(row.updated_at),
    ),
  ],
  resources: [
    id,
    inVesk,
    rule('kind', row => isOneOf(row.kind, ['app', 'file', 'url'])),
    rule('open_on_start', row => isFlag(row.open_on_start)),
    rule('origin_os', row => isOneOf(row.origin_os, ['macos', 'windows', 'android', 'ios'])),
    rule(refusalText('adoptionColumns'), row => isText(row.target) && isText(row.label)),
  ],
  task_views: savedView(readTaskViewConfig),
  note_views: savedView(readNoteViewConfig),
  task_sections: [id, inVesk, rule('name', row => isFilled(row.name))],
  task_states: [
    id,
    rule(
      refusalText('adoptionTaskState'),
      (row, { workspaces }) =>
        workspaces.has(row.workspace_id!) &&
        isName(row.name) &&
        Number.isInteger(row.sort_order) &&
        isFilled(row.created_at) &&
        isFilled(row.updated_at),
    ),
  ],
  tags: [
    id,
    rule(
      refusalText('adoptionTag'),
      row => isName(row.name) && isFilled(row.created_at) && isFilled(row.updated_at),
    ),
  ],
  items: [
    id,
    rule(refusalText('adoptionTag'), row => validJsonList(row.tag_ids, 'tags')),
    rule(refusalText('adoptionTaskState'), (row, { states }) => {
      if (row.state_id === null) return true
      if (!isUuid(row.state_id)) return false
      if (row.kind !== 'task' || row.workspace_id === null) return true
      return states.get(row.state_id!)?.workspace_id === row.workspace_id
    }),
    rule('kind', row => isOneOf(row.kind, ['task', 'note'])),
    rule('note_category', row => row.note_category === null || isNoteCategory(row.note_category)),
    rule('done', row => isFlag(row.done)),
    inVeskOrNone,
    rule('due_date', row => row.due_date === null || isDate(row.due_date)),
    rule('progress', row => row.progress === null || isOneOf(row.progress, ['in_progress', 'waiting'])),
    rule(
      'priority',
      row => row.priority === null || (row.kind === 'task' && isOneOf(row.priority, TASK_PRIORITIES)),
    ),
    time('start_time'),
    time('end_time'),
    rule(
      refusalText('adoptionColumns'),
      row => isText(row.title) && isFilled(row.created_at) && isFilled(row.updated_at),
    ),
  ],
  images: [id, rule(refusalText('adoptionImages'), () => false)],
  vesk_cards: [
    id,
    inVesk,
    rule('kind/ref_id', row =>
      row.kind === 'tasks'
        ? row.ref_id === null
        : isUuid(row.ref_id) &&
          isOneOf(row.kind, ['section', 'note', 'file', 'image', 'task_view', 'note_view']),
    ),
    rule('position', row => matches(row.position, /^[0-9a-z]{0,63}[1-9a-z]$/)),
    rule(refusalText('adoptionColumns'), row => isFilled(row.created_at) && isFilled(row.updated_at)),
  ],
  task_timeboxes: [
    id,
    ofItem,
    rule('interval', row => Date.parse(String(row.end_at)) > Date.parse(String(row.start_at))),
  ],
  item_completions: [
    id,
    ofItem,
    rule('round', row => isDate(row.round)),
    rule(refusalText('adoptionColumns'), row => isFilled(row.completed_at)),
  ],
  sessions: [
    id,
    rule(refusalText('adoptionIntervals'), (row, { items }) => {
      const { task_intervals, started_at, stopped_at, status } = row
      if (task_intervals === null) return true
      const session = { startedAt: started_at, stoppedAt: stopped_at, status } as Session
      return (
        isText(task_intervals) &&
        succeeds(() => readTaskIntervals(task_intervals, session).every(({ itemId }) => items.has(itemId)))
      )
    }),
    rule('status', row => isOneOf(row.status, ['active', 'completed', 'discarded'])),
    inVeskOrNone,
    rule(refusalText('adoptionColumns'), row => isText(row.workspace_name) && isFilled(row.started_at)),
  ],
  calendar_sync: [
    rule('session_id', (row, { sessions }) => sessions.has(row.session_id!)),
    rule('status', row => isOneOf(row.status, ['pending', 'synced', 'failed'])),
  ],
}

/** Null, or a JSON list of at most 20 different texts: ids of tags, or short names. */
export function validJsonList(value: unknown, kind: 'tags' | 'plain'): boolean {
  if (value === null) return true
  return (
    isText(value) &&
    succeeds(() => {
      const list: unknown = JSON.parse(value)
      if (!Array.isArray(list) || list.length > 20 || !list.every(isText)) return false
      const keys = kind === 'tags' ? list.map(entry => entry.toLowerCase()) : list
      const fits = kind === 'tags' ? isUuid : (entry: string) => [...entry].length <= 20
      return list.every(fits) && new Set(keys).size === list.length
    })
  )
}

const isLive = (row: Row) => row.deleted_at === null
const key = (name: SqlValue | undefined) => String(name).trim().toLowerCase()
const isFilled = (value: unknown) => isText(value) && value !== ''
const isFlag = (value: unknown) => value === 0 || value === 1
const isOneOf = (value: unknown, choices: readonly string[]) => isText(value) && choices.includes(value)
const matches = (value: unknown, pattern: RegExp) => isText(value) && pattern.test(value)
const isDate = (value: unknown) => matches(value, /^\d{4}-\d\d-\d\d$/)
const isName = (value: unknown) => hasLength(value, 40, text => [...text].length)

function hasLength(value: unknown, most: number, count: (text: string) => number): boolean {
  const length = isText(value) ? count(value.trim()) : 0
  return length >= 1 && length <= most
}

function succeeds(check: () => boolean): boolean {
  try {
    return check()
  } catch {
    return false
  }
}
