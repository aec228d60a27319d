import type { Item } from '#shared/records/item.ts'
import type { CalendarTask, TaskSearch } from '#shared/records/item-list.ts'
import type { TaskLayerRequest } from '../../item-lists/item-lists.ts'
import { keepSame } from '../../ui/keep-same.ts'
import { NewestRead } from '../../ui/reading.ts'
import { monthRange } from '../entries/days.ts'
import { TASK_CALENDAR, taskEntry, taskKey } from '../entries/task-entry.ts'
import type { CalendarModel } from './calendar-model.ts'
import { type CalendarState, zoneOf } from './state.ts'

/** Reads the tasks and timeboxes of the displayed month or search. */
export class TaskLayer {
  readonly #model: CalendarModel
  /** The tasks as last saved by this page. */
  readonly #saved = new Map<string, CalendarTask>()
  #writeRevision = 0
  readonly #reading = new NewestRead()
  #startedFor = ''

  constructor(model: CalendarModel) {
    this.#model = model
  }

  /** Whether the tasks were read for the current state. */
  get isCurrent(): boolean {
    const { state } = this.#model
    return state.tasksReadAt === taskReadKey(state)
  }

  /** Whether the tasks of the current search are still being read. */
  get isSearching(): boolean {
    const { state } = this.#model
    return state.tasksSearch !== searchKey(state) && !state.taskError
  }

  follow(): void {
    const { state } = this.#model
    const wanted = `${state.revision} ${taskReadKey(state)}`
    if (wanted === this.#startedFor) return
    this.#startedFor = wanted
    this.#read()
  }

  stop(): void {
    this.#reading.cancel()
    this.#startedFor = ''
  }

  find(id: string | null): CalendarTask | null {
    return this.#model.state.tasks.find(task => task.id === id) ?? null
  }

  /** The version of a task that this page has saved, unless it has changed since. */
  latest(item: CalendarTask): CalendarTask {
    const saved = this.#saved.get(item.id)
    return saved && this.find(item.id)?.updatedAt === saved.updatedAt ? saved : item
  }

  applyTask(written: Item): void {
    const { tasks } = this.#model.state
    // A search result keeps its text, so that it stays among the results.
    const item = { ...this.find(written.id), ...written }
    this.#saved.set(item.id, item)
    this.#writeRevision++
    this.#model.set({ tasks: tasks.map(task => (task.id === item.id ? item : task)) })
    this.#model.writer.rebase(taskKey(item), { item, entry: taskEntry(item, zoneOf(this.#model.state)) })
  }

  #read(): void {
    const { state, api } = this.#model
    const writeRevision = this.#writeRevision
    this.#reading.run(
      () => Promise.all(layerRequests(state).map(request => api.readTaskLayer(request))),
      layers => {
        // A task was saved meanwhile, which the answer may not include.
        if (writeRevision !== this.#writeRevision) return this.#read()
        this.#model.set({
          tasks: keepSame(this.#model.state.tasks, distinct(layers.flatMap(({ tasks }) => tasks))),
          timeboxes: keepSame(
            this.#model.state.timeboxes,
            distinct(layers.flatMap(({ timeboxes }) => timeboxes)),
          ),
          tasksReadAt: taskReadKey(state),
          tasksSearch: searchKey(state),
          moreTasks: layers.some(({ more }) => more),
          unscheduledRead: state.tasksOpen,
          taskError: null,
        })
      },
      taskError => this.#model.set({ taskError }),
    )
  }
}

/** The requests for the current state. Unscheduled tasks are read together with the month's, even during a search. */
function layerRequests(state: CalendarState): TaskLayerRequest[] {
  const { date, tasksOpen } = state
  const month = { ...monthRange(date), unscheduled: tasksOpen }
  const search = taskSearch(state)
  if (!search) return [month]
  // What the search has found comes last and so replaces the month's copy, which lacks its text.
  return [...(tasksOpen ? [month] : []), search]
}

/** Null while no tasks are searched, such as while they are hidden. */
function taskSearch(state: CalendarState): TaskSearch | null {
  const { searching, searchRequest, searchPages, showTasks, tasksOnly, taskWhere } = state
  if (!searching || !searchRequest || !(showTasks || tasksOnly)) return null
  return { ...searchRequest, where: taskWhere, pages: searchPages[TASK_CALENDAR] ?? 1 }
}

const searchKey = (state: CalendarState) => JSON.stringify(taskSearch(state))

const distinct = <Row extends { id: string }>(rows: Row[]) => [
  ...new Map(rows.map(row => [row.id, row])).values(),
]

const taskReadKey = (state: CalendarState) => JSON.stringify([state.itemRev, layerRequests(state)])
