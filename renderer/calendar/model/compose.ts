import type { CalendarEntry } from '#shared/records/calendar.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import { inWhere } from '../../view/shown.ts'
import { key, locked, replaceEntry } from '../entries/entry.ts'
import { onTaskLayer, taskEntry, timeboxEntry } from '../entries/task-entry.ts'
import {
  anyFailed,
  type CalendarState,
  calendarFailed,
  currentEntries,
  shownCalendars,
  type WritePreview,
  zoneOf,
} from './state.ts'

/** The tasks that match the vesk filter, with the changes of writes in progress. */
export function visibleTasks(state: CalendarState): CalendarTask[] {
  const changed = new Map(previewsOf(state).flatMap(({ item }) => (item ? [[item.id, item]] : [])))
  return state.tasks.map(task => changed.get(task.id) ?? task).filter(task => inWhere(task, state.taskWhere))
}

/** The fields of the state that the composed entries depend on. */
const INPUTS = [
  'status',
  'shown',
  'sources',
  'accountErrors',
  'calendarErrors',
  'readError',
  'binnedSessions',
  'tasks',
  'timeboxes',
  'pending',
  'moves',
  'selected',
  'showTasks',
  'tasksOnly',
  'taskWhere',
  'searching',
  'searchRequest',
  'searchCalendars',
] as const

/** Caches the composed entries until one of their inputs changes. */
export class Composition {
  #from: CalendarState | null = null
  #entries: CalendarEntry[] = []

  of(state: CalendarState): CalendarEntry[] {
    if (INPUTS.some(field => state[field] !== this.#from?.[field])) this.#entries = composeEntries(state)
    this.#from = state
    return this.#entries
  }
}

/** Events, tasks and timeboxes, with the previews of writes in progress. */
function composeEntries(state: CalendarState): CalendarEntry[] {
  const entries = previewsOf(state).reduce(withPreview, [...eventEntries(state), ...taskEntries(state)])
  const calendars = new Set(state.tasksOnly ? [] : shownCalendars(state))
  const tasksShown = state.showTasks || state.tasksOnly
  return entries.filter(entry => (onTaskLayer(entry) ? tasksShown : calendars.has(entry.calendarId)))
}

export function withResize(entries: CalendarEntry[], resize: CalendarState['resize']): CalendarEntry[] {
  if (!resize) return entries
  return entries.map(entry => (key(entry) === resize.key ? { ...entry, end: resize.end } : entry))
}

export function withPreview(entries: CalendarEntry[], { id, entry, series }: WritePreview): CalendarEntry[] {
  if (!series) return replaceEntry(entries, id, entry)
  const removed = new Set(series.removed)
  const added = [...series.entries]
  const updated = entries.flatMap(other => (removed.has(key(other)) ? added.splice(0, 1) : other))
  return [...updated, ...added]
}

const previewsOf = ({ pending, moves }: CalendarState): WritePreview[] => [
  ...(pending ? [pending] : []),
  ...moves.map(({ preview }) => preview),
]

/** The events, without the plan calendar's copies of tasks, since the tasks themselves are shown. */
function eventEntries(state: CalendarState): CalendarEntry[] {
  const someFailed = anyFailed(state)
  const isLocked = ({ calendarId }: CalendarEntry) =>
    state.readError !== null || (someFailed && calendarFailed(state, calendarId))
  return currentEntries(state)
    .filter(({ itemId, sessionId }) => !itemId && !(sessionId && state.binnedSessions.includes(sessionId)))
    .map(entry => (isLocked(entry) ? locked(entry) : entry))
}

// An unchanged task or timebox keeps its entry, so that its block doesn't render again.
const ofTasks = new WeakMap<CalendarTask, { zone: string; entry: CalendarEntry | null }>()
const ofTimeboxes = new WeakMap<Timebox, { task: CalendarTask; entry: CalendarEntry }>()

function taskEntries(state: CalendarState): CalendarEntry[] {
  const zone = zoneOf(state)
  const tasks = new Map(visibleTasks(state).map(task => [task.id, task]))
  const dated = [...tasks.values()].flatMap(task => {
    if (ofTasks.get(task)?.zone !== zone) ofTasks.set(task, { zone, entry: taskEntry(task, zone) })
    return ofTasks.get(task)!.entry ?? []
  })
  const planned = state.timeboxes.flatMap(timebox => {
    const task = tasks.get(timebox.itemId)
    if (!task) return []
    if (ofTimeboxes.get(timebox)?.task !== task) {
      ofTimeboxes.set(timebox, { task, entry: timeboxEntry(timebox, task) })
    }
    return ofTimeboxes.get(timebox)!.entry
  })
  return [...dated, ...planned]
}
