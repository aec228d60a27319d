import { horizonRung, horizonStart } from '#shared/dates/horizon.ts'
import { localInput } from '#shared/dates/wall-clock.ts'
import { t } from '#shared/language/translate.ts'
import type { CalendarFocus } from '../../navigation/requests.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { inWhere } from '../../view/shown.ts'
import { minuteOf } from '../entries/days.ts'
import type { CalendarModel } from './calendar-model.ts'
import { todayOf, zoneOf } from './state.ts'
import { viewForWidth } from './visit-state.ts'

interface FocusTarget {
  date: string
  where: string
  highlight?: string
  notice?: string
  /** Shows the time grid, scrolled to this minute of the day. */
  minute?: number
  /** Shows the task panel, for a task without a day. */
  panel?: boolean
}

/** Shows the task from which the user opened the calendar. */
export class TaskFocus {
  readonly #model: CalendarModel
  #handled: string | null = null
  #wanted: CalendarFocus | null = null

  constructor(model: CalendarModel) {
    this.#model = model
  }

  /** Handles each request once. */
  async show(request: CalendarFocus): Promise<void> {
    if (request.id === this.#handled) return
    this.#handled = request.id
    this.#wanted = request
    try {
      const target = await this.#targetOf(request)
      const { editor } = this.#model.state
      if (this.#wanted === request && !editor?.dirty) this.#apply(target)
    } catch (failure) {
      this.#model.set({ taskError: failureText(failure) })
    }
  }

  /** Cancels a request in progress, since the user has selected a day. */
  drop(): void {
    this.#wanted = null
  }

  async #targetOf({ itemId, where: asked }: CalendarFocus): Promise<FocusTarget> {
    const { api, state } = this.#model
    const today = todayOf(state)
    if (!itemId) return { date: today, where: asked }
    const task = await api.items.get(itemId)
    if (!task) return { date: today, where: asked, notice: t('calendarView.couldNotFindTheTask') }
    if (task.kind !== 'task') return { date: today, where: asked }

    const where = inWhere(task, asked) ? asked : 'all'
    if (task.recur) return { date: today, where, notice: t('common.manageRecurringSchedulesOnTheTasksPage') }

    const found = { where, highlight: task.id }
    const blocks = await api.items.listTimeboxes(task.id)
    const block = blocks.find(({ end }) => Date.parse(end) > Date.now()) ?? blocks.at(-1)
    if (block) {
      const start = localInput(block.start, zoneOf(state))
      return { ...found, date: start.slice(0, 10), minute: minuteOf(start) }
    }
    const { dueDate, startTime, horizon } = task
    if (dueDate) return { ...found, date: dueDate, ...(startTime && { minute: minuteOf(startTime) }) }
    const liesAhead = horizon && horizonRung(horizon) && horizonStart(horizon) > today
    return { ...found, date: liesAhead ? horizonStart(horizon) : today, panel: true }
  }

  #apply({ date, where, highlight, notice, minute, panel }: FocusTarget): void {
    this.#model.set({
      date,
      searching: false,
      focusedSlot: null,
      showTasks: true,
      tasksOnly: false,
      taskWhere: where,
      highlight: highlight ?? null,
      notice: notice ?? null,
      reveal: { minute: minute ?? null },
      ...(minute !== undefined && { view: viewForWidth(this.#model.host.width()) }),
      ...(panel && { tasksOpen: true, taskQuery: '' }),
    })
  }
}
