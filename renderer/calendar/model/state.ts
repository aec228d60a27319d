import { deviceZone } from '#shared/dates/wall-clock.ts'
import type {
  CalendarEntry,
  CalendarSource,
  CalendarStatus,
  EventInput,
  ScheduleAccount,
  ScheduleSearchInput,
} from '#shared/records/calendar.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import { dayStart, localDay } from '#shared/schedule/days.ts'
import type { DayRange } from '../entries/days.ts'
import { accountOf } from '../entries/labels.ts'
import type { EditorState } from './editor-form.ts'
import type { CalendarSnapshot } from './snapshot.ts'
import { isSelected, type VisitState } from './visit-state.ts'

/** The displayed events, and the context for which they were read. */
export interface ShownRead {
  context: string
  entries: CalendarEntry[]
  /** The days for which the entries are complete. */
  days: DayRange
  /** The calendars for which they are. Others couldn't be read yet, or are hidden. */
  calendars: string[]
  /** They come from a stored or remembered month, and haven't been read again yet. */
  restored: boolean
}

/** The next page of a search, and the number of pages read, for each calendar. */
export interface Paging {
  context: string
  tokens: Record<string, string>
  counts: Record<string, number>
}

/** The entries to show instead of the stored ones while a write is in progress. */
export interface WritePreview {
  /** The key of the entry that it replaces. */
  id: string
  entry: CalendarEntry | null
  item: CalendarTask | null
  series?: { removed: string[]; entries: CalendarEntry[] }
}

/** A change of an event or task. With `input` null, the event is deleted, or the task's date removed. */
export interface Write {
  entry: CalendarEntry | null
  item: CalendarTask | null
  input: EventInput | null
  calendarId: string
  requestId: string
}

/** With a `draft`, what the user has saved or deleted in the editor; otherwise a finished drag or resize. */
export interface QueuedWrite extends Write {
  preview: WritePreview
  draft?: EditorState
}

export interface ResizePreview {
  key: string
  end: string
}

export interface CalendarState extends VisitState {
  status: CalendarStatus | null
  itemRev: number
  /** The mode of the stored snapshot, used until the status is known. */
  stored: Pick<CalendarSnapshot, 'mode'> | null

  accounts: ScheduleAccount[]
  sources: CalendarSource[]
  accountErrors: Record<string, string>
  /** The errors of single calendars, if their account can be read. */
  calendarErrors: Record<string, string>
  shown: ShownRead | null
  paging: Paging | null
  loading: boolean
  readError: string | null
  /** Increased to read events and tasks again. */
  revision: number

  tasks: CalendarTask[]
  timeboxes: Timebox[]
  /** The `taskReadKey` for which the tasks were read. */
  tasksReadAt: string | null
  /** The `searchKey` for which the tasks were read. */
  tasksSearch: string | null
  /** The search has more tasks than those read. */
  moreTasks: boolean
  /** The tasks include those that still need a time. */
  unscheduledRead: boolean
  taskError: string | null

  editor: EditorState | null
  /** What the user opens while a write runs. It becomes `editor` once that has ended and none is open. */
  nextEditor: EditorState | null
  /** Drafts that couldn't be saved while the user typed another one. Each opens after that. */
  unsaved: EditorState[]
  busy: boolean
  /** While a series is being changed, no read starts, since it could include half of the change. */
  seriesWriting: boolean
  /** A series has been saved, and its calendar is being read again. */
  rereading: boolean
  pending: WritePreview | null
  /** What opens again if the write in progress fails. */
  sending: EditorState | null
  moves: QueuedWrite[]
  resize: ResizePreview | null

  accountAction: 'connect' | 'remove' | null
  cancelling: boolean
  /** IME composition is in progress in the search field. */
  composing: boolean
  error: string | null
  notice: string | null
  binnedSessions: string[]
  /** The deleted session for which Undo is offered. */
  calendarUndo: string | null

  /** The number of visits restored by back or forward, and the one for which a read has completed. */
  restoredVisits: number
  lastVisitRead: number
  /** The restored visit's data is loaded, so that its scroll positions can be restored. */
  settled: boolean
  /** A new object for each request to scroll to a task. */
  reveal: { minute: number | null } | null
  /** A new object each time the user selects a day, to scroll to its column. */
  arrival: object | null
}

export const INITIAL = {
  accountErrors: {},
  calendarErrors: {},
  shown: null,
  paging: null,
  loading: false,
  readError: null,
  revision: 0,
  tasks: [],
  timeboxes: [],
  tasksReadAt: null,
  tasksSearch: null,
  moreTasks: false,
  unscheduledRead: false,
  taskError: null,
  editor: null,
  nextEditor: null,
  unsaved: [],
  busy: false,
  seriesWriting: false,
  rereading: false,
  pending: null,
  sending: null,
  moves: [],
  resize: null,
  accountAction: null,
  cancelling: false,
  composing: false,
  error: null,
  notice: null,
  binnedSessions: [],
  calendarUndo: null,
  restoredVisits: 0,
  lastVisitRead: 0,
  settled: true,
  reveal: null,
  arrival: null,
} satisfies Partial<CalendarState>

type Connection = Pick<CalendarState, 'status' | 'stored'>

export const modeOf = ({ status, stored }: Connection): CalendarSnapshot['mode'] =>
  (status ?? stored)?.mode ?? 'local'

/** The account's time zone. Until it is known, the device's, and not that of the stored snapshot. */
export const zoneOf = ({ status }: Pick<Connection, 'status'>): string => status?.timeZone ?? deviceZone()

export const todayOf = (state: Connection): string => localDay(new Date(), zoneOf(state))

/** Identifies what a read is for. Without the date, so that a month stays visible until the next one is read. */
export function readContext(state: CalendarState): string {
  const search = state.searching ? [state.searchRequest, state.searchCalendars] : []
  return JSON.stringify([zoneOf(state), modeOf(state), state.searching, ...search])
}

/** The displayed events, unless they were read for another context. */
export const currentRead = (state: CalendarState): ShownRead | null =>
  state.shown?.context === readContext(state) ? state.shown : null

export const covers = ({ days }: ShownRead, { first, end }: DayRange): boolean =>
  days.first <= first && end <= days.end

/** The calendars whose events of these days are known. */
export function knownCalendars(state: CalendarState, days: DayRange): string[] {
  const read = currentRead(state)
  return read && covers(read, days) ? read.calendars : []
}

/** Whether the events of these days are known for every calendar that is shown. */
export function isKnown(state: CalendarState, days: DayRange): boolean {
  const read = currentRead(state)
  if (!read || !covers(read, days)) return false
  // Saving a new series shows its calendar if that was hidden. It is read only after the save.
  if (state.seriesWriting) return true
  const shown = shownCalendars(state)
  const isListed = (account: string) => state.sources.some(source => accountOf(source) === account)
  return (
    Object.keys(state.accountErrors).every(isListed) &&
    state.sources.every(({ id }) => read.calendars.includes(id) || !shown.includes(id))
  )
}

export const currentEntries = (state: CalendarState): CalendarEntry[] => currentRead(state)?.entries ?? []

export function searchInput(state: CalendarState): ScheduleSearchInput | null {
  if (!state.searching || !state.searchRequest) return null
  const { query, first, end } = state.searchRequest
  const zone = zoneOf(state)
  return { query, ...(first && { start: dayStart(first, zone) }), ...(end && { end: dayStart(end, zone) }) }
}

export function shownCalendars(state: CalendarState, sources = state.sources): string[] {
  const searched = state.searching ? state.searchCalendars : null
  return searched ?? sources.filter(source => isSelected(state.selected, source)).map(({ id }) => id)
}

export const sourceOf = (sources: CalendarSource[], calendarId: string): CalendarSource | undefined =>
  sources.find(({ id }) => id === calendarId)

export const calendarFailed = (state: CalendarState, calendarId: string): boolean =>
  calendarId in state.calendarErrors || accountOf(sourceOf(state.sources, calendarId)) in state.accountErrors

export const anyFailed = ({ accountErrors, calendarErrors }: CalendarState): boolean =>
  Object.keys(accountErrors).length + Object.keys(calendarErrors).length > 0

/** Whether a Google calendar can be changed now. */
export const calendarWritable = (state: CalendarState, calendarId: string): boolean =>
  !state.readError &&
  !calendarFailed(state, calendarId) &&
  sourceOf(state.sources, calendarId)?.writable === true

/** Whether the primary account is connected with access to its events. */
export const hasEventsAccess = (accounts: ScheduleAccount[]): boolean =>
  accounts.some(({ primary, connected, eventsAccess }) => primary && connected && eventsAccess)

/** Whether to offer connecting Google. The status alone isn't enough: while offline, it reports no access. */
export const offersConnection = ({ status, accounts, accountAction }: CalendarState): boolean =>
  !status?.eventsAccess && !hasEventsAccess(accounts) && !accountAction

/** Whether a new event can be begun. At the first visit, before the calendars are known, too. */
export const anyWritable = ({ status, sources, loading }: CalendarState): boolean =>
  sources.some(({ writable }) => writable) ||
  (status?.eventsAccess === true && loading && sources.length === 0)

/** Whether a write is in progress or queued. Moves don't count while they wait for an editor with unsaved changes. */
export const isWriting = ({ busy, moves, editor }: CalendarState): boolean =>
  busy || (moves.length > 0 && !editor?.dirty)

/** Whether something that the user has finished isn't saved yet. The user can be asked about an open draft at once. */
export const isSending = (state: CalendarState): boolean =>
  !shownEditor(state)?.dirty && (state.moves.length > 0 || (state.busy && !state.rereading))

/** Whether the editor's fields are locked by a write. */
export const isSaving = ({ busy, nextEditor }: CalendarState, editor: EditorState): boolean =>
  busy && editor !== nextEditor

/** The editor that the user sees. */
export const shownEditor = ({ editor, nextEditor }: CalendarState): EditorState | null => editor ?? nextEditor

/** Whether the user may begin a new event. During a write, it opens at once and is saved afterwards. */
export const canCreate = (state: CalendarState): boolean =>
  anyWritable(state) && !state.readError && !state.accountAction

/** What the user has typed, moved or saved, but isn't written yet; null if there is none. Without answers and deletions. */
export function unsavedInput({ editor, nextEditor, sending, unsaved, moves }: CalendarState) {
  const drafts = [editor, nextEditor, sending, ...unsaved].filter(draft => draft?.dirty)
  const movements = moves
    .filter(({ draft }) => draft?.dirty !== false)
    .map(({ draft, input }) => draft?.form ?? input)
  return drafts.length + movements.length > 0 ? { drafts, movements } : null
}
