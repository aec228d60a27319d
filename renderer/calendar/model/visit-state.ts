import { parseJson } from '#shared/records/reading.ts'
import { remember, remembered } from '../../view/window-storage.ts'
import type { View } from '../entries/days.ts'

/** How the calendar was left, for its next visit; one record for the life of the window. */
export interface CalendarMemory {
  date?: string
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

/** What the page shows and where. Going back restores it, but for the calendars and tasks that are shown at all. */
export interface VisitState {
  date: string
  view: View
  /** The grid cell in the tab order: `day:half hour` in the time grid, a day in the month grid. */
  focusedSlot: string | null
  /** The calendars chosen for display; null follows Google's own selection. */
  selected: string[] | null

  showTasks: boolean
  tasksOpen: boolean
  /** A vesk, `all`, or `none` for tasks without one. */
  taskWhere: string
  tasksOnly: boolean
  taskQuery: string
  /** The task that the user came to see. */
  highlight: string | null

  searching: boolean
  searchText: string
  searchStart: string
  searchEnd: string
  searchFilter: 'dates' | 'calendars' | null
  /** Null searches the calendars on display. */
  searchCalendars: string[] | null
  /** How many pages of results were shown for each calendar; one where it isn't listed. */
  searchPages: Record<string, number>
  searchRequest: SearchRequest | null
}

const SELECTION_KEY = 'orvanel.calendarSelection'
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

/** Chosen for the whole calendar: going back must not show again what was hidden since. */
const LASTING = ['showTasks', 'taskWhere', 'tasksOnly']

const FIELDS = [...Object.keys(DEFAULTS), 'date', 'view'].filter(
  field => !LASTING.includes(field),
) as (keyof VisitState)[]

export const viewForWidth = (width: number): View => (width < WEEK_WIDTH ? 'day' : 'week')

/** What the visit holds, else how the calendar was last left, else the defaults. */
export function readVisitState(
  visit: Map<string, unknown>,
  { timeScroll, monthScroll, ...left }: CalendarMemory,
  fresh: Pick<VisitState, 'date' | 'view'>,
): VisitState {
  const held = FIELDS.filter(field => visit.has(PREFIX + field)).map(field => [
    field,
    visit.get(PREFIX + field),
  ])
  return { ...DEFAULTS, ...fresh, selected: readSelection(), ...left, ...Object.fromEntries(held) }
}

export function writeVisitState(
  state: VisitState,
  visit: Map<string, unknown>,
  memory: CalendarMemory,
): void {
  const { date, view, showTasks, tasksOpen, taskWhere, tasksOnly } = state
  for (const field of FIELDS) visit.set(PREFIX + field, state[field])
  Object.assign(memory, { date, view, showTasks, tasksOpen, taskWhere, tasksOnly })
}

export const storeSelection = (selected: string[]): void => remember(SELECTION_KEY, JSON.stringify(selected))

function readSelection(): string[] | null {
  const stored = parseJson(remembered(SELECTION_KEY) ?? '')
  return Array.isArray(stored) && stored.every(id => typeof id === 'string') ? stored : null
}
