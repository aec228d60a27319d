import type { CalendarSource } from '#shared/records/calendar.ts'
import { isRecord, isText, parseJson } from '#shared/records/reading.ts'
import { remember, remembered } from '../../view/window-storage.ts'
import type { View } from '../entries/days.ts'

/** The last state of the calendar, for its next visit. Kept while the window is open. */
export interface CalendarMemory {
  date?: string
  today?: string
  view?: View
  showTasks?: boolean
  tasksOpen?: boolean
  taskWhere?: string
  tasksOnly?: boolean
  timeScroll?: number
  monthScroll?: { month: string; top: number }
}

export interface SearchRequest {
  query: string
  first?: string
  /** The day after the last one searched. */
  end?: string
}

/** The calendars that the user has shown or hidden, by their ids. All others follow Google's own selection. */
export type Selection = Record<string, boolean>

/** The page's state that going back restores, except for which calendars are hidden. */
export interface VisitState {
  date: string
  /** The current day when `date` was chosen. If they are the same, the page shows today, also after midnight. */
  today: string
  view: View
  /** The grid cell in the tab order: `day:half hour` in the time grid, a day in the month grid. */
  focusedSlot: string | null
  selected: Selection

  showTasks: boolean
  tasksOpen: boolean
  /** A vesk, `all`, or `none` for tasks without one. */
  taskWhere: string
  tasksOnly: boolean
  taskQuery: string
  /** The task to highlight. */
  highlight: string | null

  searching: boolean
  searchText: string
  searchStart: string
  searchEnd: string
  searchFilter: 'dates' | 'calendars' | null
  /** The calendars to search; null for the displayed ones. */
  searchCalendars: string[] | null
  /** The number of result pages shown for each calendar, 1 by default. */
  searchPages: Record<string, number>
  searchRequest: SearchRequest | null
}

const SELECTION_KEY = 'orvanel.calendarSelection'
/** Stands for the calendars missing from a stored list, which named the shown ones. No calendar has this id. */
const UNLISTED = ''
const PREFIX = 'calendar.'
const WEEK_WIDTH = 1000

const DEFAULTS = {
  focusedSlot: null,
  showTasks: true,
  tasksOpen: false,
  taskWhere: 'all',
  tasksOnly: false,
  taskQuery: '',
  highlight: null,
  searching: false,
  searchText: '',
  searchStart: '',
  searchEnd: '',
  searchFilter: null,
  searchCalendars: null,
  searchPages: {},
  searchRequest: null,
} satisfies Partial<VisitState>

const FIELDS = [...Object.keys(DEFAULTS), 'date', 'today', 'view'] as (keyof VisitState)[]

export const viewForWidth = (width: number): View => (width < WEEK_WIDTH ? 'day' : 'week')

/** The visit's state, or else the calendar's last state, or else the defaults. */
export function readVisitState(
  visit: Map<string, unknown>,
  { timeScroll, monthScroll, ...left }: CalendarMemory,
  fresh: Pick<VisitState, 'date' | 'today' | 'view'>,
): VisitState {
  const held = FIELDS.filter(field => visit.has(PREFIX + field)).map(field => [
    field,
    visit.get(PREFIX + field),
  ])
  const state = { ...DEFAULTS, ...fresh, selected: readSelection(), ...left, ...Object.fromEntries(held) }
  const { today } = fresh
  return { ...state, today, date: state.date === state.today ? today : state.date }
}

export function writeVisitState(
  state: VisitState,
  visit: Map<string, unknown>,
  memory: CalendarMemory,
): void {
  const { date, today, view, showTasks, tasksOpen, taskWhere, tasksOnly } = state
  for (const field of FIELDS) visit.set(PREFIX + field, state[field])
  Object.assign(memory, { date, today, view, showTasks, tasksOpen, taskWhere, tasksOnly })
}

export const storeSelection = (selected: Selection): void => remember(SELECTION_KEY, JSON.stringify(selected))

/** Earlier versions stored a list of the shown calendars. */
function readSelection(): Selection {
  const stored = parseJson(remembered(SELECTION_KEY) ?? '')
  if (Array.isArray(stored) && stored.every(isText)) {
    return { ...Object.fromEntries(stored.map(id => [id, true])), [UNLISTED]: false }
  }
  return isRecord(stored) ? (stored as Selection) : {}
}

export const isSelected = (selected: Selection, source: CalendarSource): boolean =>
  selected[source.id] ?? selected[UNLISTED] ?? source.selected

/** Keeps the calendars hidden that an earlier version's list didn't name, but not those that are added from now on. */
export function withoutUnlisted(selected: Selection, sources: CalendarSource[]): Selection {
  if (!(UNLISTED in selected)) return selected
  return Object.fromEntries(sources.map(source => [source.id, isSelected(selected, source)]))
}
