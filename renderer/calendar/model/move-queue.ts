import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { key, zoneOfEntry } from '../entries/entry.ts'
import { TASK_CALENDAR } from '../entries/task-entry.ts'
import type { CalendarModel } from './calendar-model.ts'
import { isReadOnly } from './editor.ts'
import { editForm } from './editor-form.ts'
import { type CalendarState, currentEntries, zoneOf } from './state.ts'
import { PENDING, prepareWrite } from './write-preview.ts'

/** Whether an entry, or by default any entry, may be dragged or resized now. */
export function canMove(state: CalendarState, entry: CalendarEntry | null = null): boolean {
  if (state.accountAction || state.editor?.dirty || state.searching) return false
  if (isReadOnly(state, entry) || entry?.id.startsWith(PENDING)) return false
  return !state.busy || (!state.seriesWriting && !state.pending?.series && !entry?.recurring)
}

/** The queue of finished drags and resizes. Each is shown at its new place at once, and written in order. */
export class MoveQueue {
  readonly #model: CalendarModel

  constructor(model: CalendarModel) {
    this.#model = model
  }

  /** Queues the result of a gesture. A repeating event opens in the editor, where the user chooses the scope. */
  readonly gesture = (dragged: CalendarEntry | null, task: CalendarTask | null, moved: EventInput): void => {
    const model = this.#model
    const { state } = model
    model.set({ resize: null })
    const shown = dragged && currentEntries(state).find(other => key(other) === key(dragged))
    if (!canMove(state, dragged) || shown?.readOnly) return
    if (dragged?.recurring) return void this.#openMoved(dragged, moved)

    // A write that ended during the gesture may have changed the etag.
    const saved = dragged && model.reader.writes.saved(key(dragged))
    const entry = saved && saved.etag === shown?.etag ? saved : dragged
    const item = task && model.taskLayer.latest(task)
    const { title, description, location, allDay, start, end } = moved
    const timeZone = zoneOfEntry(entry, zoneOf(state))
    const input = { title, description, location, allDay, start, end, timeZone }
    const calendarId = entry?.calendarId ?? TASK_CALENDAR
    const write = { entry, item, input, calendarId, requestId: crypto.randomUUID() }
    try {
      const { preview } = prepareWrite(write, zoneOf(state))
      model.set({ moves: [...state.moves, { ...write, preview }] })
    } catch (failure) {
      model.set({ error: failureText(failure) })
    }
  }

  /** Writes the queue, unless a write is in progress or the editor has unsaved changes. */
  follow(): void {
    const model = this.#model
    const { busy, editor, moves } = model.state
    if (busy || editor?.dirty || moves.length === 0) return
    model.writer.mutate(async () => {
      for (let move = moves[0]; move; move = model.state.moves[0]) {
        await model.writer.write(move)
        model.set({ moves: model.state.moves.slice(1) })
      }
    })
  }

  async #openMoved(entry: CalendarEntry, moved: EventInput): Promise<void> {
    const { editor, state } = this.#model
    if (await editor.open(entry)) editor.edit(editForm(moved, zoneOfEntry(entry, zoneOf(state))))
  }
}
