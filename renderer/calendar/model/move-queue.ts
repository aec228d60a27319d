import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import { failureText } from '../../ui/ipc-error.ts'
import { key, zoneOfEntry } from '../entries/entry.ts'
import { TASK_CALENDAR } from '../entries/task-entry.ts'
import type { CalendarModel } from './calendar-model.ts'
import { isEditorReadOnly, isReadOnly } from './editor.ts'
import { type EditorState, editForm } from './editor-form.ts'
import {
  type CalendarState,
  currentEntries,
  isSaving,
  type QueuedWrite,
  shownEditor,
  type Write,
  zoneOf,
} from './state.ts'
import { changesSeries, prepareWrite } from './write-preview.ts'

/** Whether an entry, or by default any entry, may be dragged or resized now. */
export function canMove(state: CalendarState, entry: CalendarEntry | null = null): boolean {
  if (state.accountAction || shownEditor(state)?.dirty || state.searching) return false
  // A new event has no etag until it is stored.
  if (isReadOnly(state, entry) || entry?.etag === '') return false
  return !state.busy || (!state.seriesWriting && !state.pending?.series && !entry?.recurring)
}

/** The queue of all that the user has finished: drags, resizes, saves and deletions. Shown at once, and written in order. */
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
    if (!canMove(state, dragged) || shown?.readOnly || !model.recordGuard.current()) return
    if (dragged?.recurring) return void this.#openMoved(dragged, moved)

    // A write that ended during the gesture may have changed the etag.
    const saved = dragged && model.reader.writes.saved(key(dragged))
    const isNewer = saved && saved.etag === shown?.etag && saved.etag !== dragged?.etag
    const entry = isNewer ? saved : dragged
    const item = task && model.taskLayer.latest(task)
    const { title, description, location, allDay, start, end } = moved
    const timeZone = zoneOfEntry(entry, zoneOf(state))
    const input = { title, description, location, allDay, start, end, timeZone }
    const calendarId = entry?.calendarId ?? TASK_CALENDAR
    this.#add(() => ({ entry, item, input, calendarId, requestId: crypto.randomUUID() }))
  }

  /** Queues what the user has saved or deleted in the editor. `inputOf` returns undefined if nothing has changed. */
  async finish(inputOf: (draft: EditorState, zone: string) => Write['input'] | undefined): Promise<void> {
    const { state } = this.#model
    const draft = shownEditor(state)
    if (!draft || isEditorReadOnly(state, draft) || isSaving(state, draft)) return
    const { entry, item, calendarId, requestId } = draft
    this.#add(() => {
      const input = inputOf(draft, zoneOf(state))
      if (input === undefined) return null
      const sent = { ...draft, dirty: draft.dirty || input !== null }
      return { entry, item, input, calendarId, requestId, draft: sent }
    })
    await this.follow()
  }

  /** Writes the queue, unless a write is in progress or the editor has unsaved changes. */
  async follow(): Promise<void> {
    const model = this.#model
    const { busy, editor, moves } = model.state
    if (busy || editor?.dirty || moves.length === 0) return
    await model.writer.mutate(async () => {
      for (let move = moves[0]; move; move = model.state.moves[0]) {
        const { draft, input } = move
        model.set({ moves: model.state.moves.slice(1) })
        await (draft ? model.writer.writeDraft(draft, input === null) : model.writer.write(move))
      }
    })
  }

  /** Queues a write, if there is one, and closes what is open. Shows why if it is invalid. */
  #add(writeOf: () => Omit<QueuedWrite, 'preview'> | null): void {
    const model = this.#model
    const { state } = model
    try {
      const write = writeOf()
      if (write) {
        const preview =
          write.draft && changesSeries(write)
            ? model.series.preview(write, write.draft)
            : prepareWrite(write, zoneOf(state)).preview
        // The draft of a failed write is retried before the others.
        const at = state.editor ? 0 : state.moves.length
        model.set({ moves: state.moves.toSpliced(at, 0, { ...write, preview }) })
      }
      model.set({ error: null, ...(!state.editor && { nextEditor: null }) })
      model.editor.dismiss()
    } catch (failure) {
      model.set({ error: failureText(failure) })
    }
  }

  async #openMoved(entry: CalendarEntry, moved: EventInput): Promise<void> {
    const { editor, state } = this.#model
    if (await editor.open(entry)) editor.edit(editForm(moved, zoneOfEntry(entry, zoneOf(state))))
  }
}
