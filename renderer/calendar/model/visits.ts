import { t } from '#shared/language/translate.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { key } from '../entries/entry.ts'
import { onTaskLayer } from '../entries/task-entry.ts'
import type { CalendarModel } from './calendar-model.ts'
import type { EditorState } from './editor-form.ts'
import { calendarFailed, currentRead, shownEditor, todayOf } from './state.ts'
import { readVisitState, writeVisitState } from './visit-state.ts'

/** The current visit of the window's history. */
export interface CalendarVisit {
  /** A new map after each navigation, even to a visit that was shown before. */
  memory: Map<string, unknown>
  /** True after going back or forward. */
  restoring: boolean
  /** The event whose editor is open in this visit. */
  entry: { calendarId: string; id: string } | null
}

type Wanted = Pick<CalendarEntry, 'calendarId' | 'id'>

/** Stores the page's state in the current visit. Going back restores it, and opens its event again. */
export class Visits {
  readonly #model: CalendarModel
  #visit: CalendarVisit | null = null
  /** Whether the restored visit's event still exists isn't known yet. */
  #awaitingEntry = false

  constructor(model: CalendarModel) {
    this.#model = model
  }

  enter(visit: CalendarVisit): void {
    const model = this.#model
    const arrived = !this.isAt(visit.memory)
    this.#visit = visit
    if (!visit.entry) this.#awaitingEntry = false
    if (!arrived) return

    this.#awaitingEntry = visit.restoring && visit.entry !== null
    if (visit.restoring) {
      const { date, view, restoredVisits } = model.state
      const fresh = { date, today: todayOf(model.state), view }
      const restored = readVisitState(visit.memory, model.host.memory, fresh)
      model.set({ ...restored, restoredVisits: restoredVisits + 1, settled: false, editor: null })
      // At once if it is known, since the editor takes room from the grid.
      model.reader.showLastSeen()
      if (visit.entry) this.#open(visit.entry)
    } else {
      const { editor } = model.state
      model.set({ settled: true, ...(!visit.entry && editor?.entry && !editor.dirty && { editor: null }) })
    }
    this.record()
  }

  isAt(memory: CalendarVisit['memory']): boolean {
    return memory === this.#visit?.memory
  }

  record(): void {
    if (this.#visit) writeVisitState(this.#model.state, this.#visit.memory, this.#model.host.memory)
  }

  follow(): void {
    const { state, taskLayer } = this.#model
    const read = currentRead(state)
    const isRead = read !== null && !state.loading && state.lastVisitRead === state.restoredVisits
    if (isRead && taskLayer.isCurrent) this.#model.set({ settled: true })

    const wanted = this.#awaitingEntry && this.#visit?.entry
    const editor = shownEditor(state)
    if (!wanted || (editor && !isOpen(editor, wanted))) return
    // A task needn't wait for Google.
    const isKnown = onTaskLayer(wanted)
      ? taskLayer.isCurrent
      : isRead && !read.restored && state.readError === null
    if (isKnown) this.#reopen(wanted)
  }

  #reopen(wanted: Wanted): void {
    const model = this.#model
    const editor = shownEditor(model.state)
    const exists = editor ? this.#find(wanted) !== undefined : this.#open(wanted)
    if (!exists && calendarFailed(model.state, wanted.calendarId)) return
    this.#awaitingEntry = false
    if (exists || editor?.dirty) return
    model.editor.dismiss()
    model.set({ notice: t('navigation.eventMissing') })
  }

  /** Returns false if the event isn't known. */
  #open(wanted: Wanted): boolean {
    const { editor } = this.#model
    const entry = this.#find(wanted)
    if (entry) editor.show(entry, editor.taskOf(entry))
    return entry !== undefined
  }

  #find(wanted: Wanted): CalendarEntry | undefined {
    return this.#model.entries.find(other => key(other) === key(wanted))
  }
}

const isOpen = ({ entry }: EditorState, wanted: Wanted) => entry !== null && key(entry) === key(wanted)
