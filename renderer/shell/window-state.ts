import type { AccountStatus } from '#shared/records/account.ts'
import type { CalendarStatus, PlanBlock } from '#shared/records/calendar.ts'
import type { ConflictView } from '#shared/records/conflict.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import type { Group } from '#shared/records/group.ts'
import type { Session } from '#shared/records/session.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import type { OpenResult, WorkspaceView } from '#shared/records/workspace.ts'
import { createHistory, type History, type Route, replaceRoute } from '../navigation/history.ts'
import type { CalendarFocus, RevealImage, RhythmRequest, SessionMode } from '../navigation/requests.ts'
import { Store } from '../ui/store.ts'

/** All that the main window knows and shows, for the life of its page. */
export interface WindowState {
  account: AccountStatus | null
  /** The start-up is over, or found an account whose data can't be opened. */
  loaded: boolean
  /** Why the start-up stopped. */
  bootError: string | null
  /** The account's data may be read. Once lost it never comes back: another account means another launch. */
  dataReady: boolean
  /** The user has acted; from then on nothing else chooses what is shown. */
  userPicked: boolean

  workspaces: WorkspaceView[]
  groups: Group[]
  conflicts: ConflictView[]
  syncStatus: SyncStatus | null
  elsewhere: Session[]
  planBlocks: PlanBlock[]
  /** The day on which the plan was last read. */
  planDay: string | null
  unsynced: number
  calendarStatus: CalendarStatus | null
  connecting: boolean
  cancellingCalendar: boolean
  calendarError: string | null
  update: UpdateState | null
  nowTs: number
  itemRev: number

  history: History
  navigating: boolean
  restoredVisitId: string | null
  navigationNotice: string | null
  itemsNotice: string | null
  calendarFocus: CalendarFocus | null
  revealImage: RevealImage | null
  floatingError: string | null
  binnedItem: string | null
  conflictsOpen: boolean
  settingsOpen: boolean
  rhythmRequest: RhythmRequest | null

  session: Session | null
  mode: SessionMode
  starting: boolean
  openResults: OpenResult[]
  shadeError: string | null
  targetError: string | null
  /** The next vesk opened may take the beginning of a group session. */
  firstPick: boolean
  binnedSession: string | null
  /** How often a session has begun or ended; each time the page fades in anew. */
  threshold: number

  /** This window stands still so that it can be left. */
  preparing: boolean

  compact: boolean
  /** The sidebar has three wills: over a narrow window, beside a wide page, and during a vesk's session. */
  navigationOpen: boolean
  desktopNavigationOpen: boolean
  sessionNavigationOpen: boolean
  /** How often the page has asked the sidebar for its field for a new vesk. */
  newVeskRequests: number
}

export interface WindowStore {
  get: () => WindowState
  set: (patch: Partial<WindowState>) => void
  subscribe: (listener: () => void) => () => void
}

export function createWindowStore(): WindowStore {
  const { get, set, subscribe } = new Store<WindowState>(initialState())
  return { get, set: patch => set({ ...get(), ...patch }), subscribe }
}

const initialState = (): WindowState => ({
  account: null,
  loaded: false,
  bootError: null,
  dataReady: false,
  userPicked: false,

  workspaces: [],
  groups: [],
  conflicts: [],
  syncStatus: null,
  elsewhere: [],
  planBlocks: [],
  planDay: null,
  unsynced: 0,
  calendarStatus: null,
  connecting: false,
  cancellingCalendar: false,
  calendarError: null,
  update: null,
  nowTs: Date.now(),
  itemRev: 0,

  history: createHistory(),
  navigating: false,
  restoredVisitId: null,
  navigationNotice: null,
  itemsNotice: null,
  calendarFocus: null,
  revealImage: null,
  floatingError: null,
  binnedItem: null,
  conflictsOpen: false,
  settingsOpen: false,
  rhythmRequest: null,

  session: null,
  mode: 'running',
  starting: false,
  openResults: [],
  shadeError: null,
  targetError: null,
  firstPick: false,
  binnedSession: null,
  threshold: 0,

  preparing: false,

  compact: false,
  navigationOpen: false,
  desktopNavigationOpen: true,
  sessionNavigationOpen: false,
  newVeskRequests: 0,
})

export const noSession = {
  session: null,
  mode: 'running',
  firstPick: false,
  targetError: null,
  openResults: [],
  shadeError: null,
  // What an earlier one offered would be taken to be about this one.
  binnedSession: null,
} satisfies Partial<WindowState>

/** Whether something is under way that a navigation or a start would disturb. */
export const busy = ({
  navigating,
  starting,
  preparing,
}: Pick<WindowState, 'navigating' | 'starting' | 'preparing'>): boolean => navigating || starting || preparing

/** Corrects the current visit in place, as an addition to what is set with it. */
export const patchRoute = (
  { history }: WindowState,
  patch: Partial<Route>,
): Pick<WindowState, 'history'> => ({
  history: replaceRoute(history, patch),
})

/** A session on a single vesk: the sidebar folds away for it. */
export const isFolding = ({ session }: Pick<WindowState, 'session'>): boolean =>
  session !== null && !session.groupId

/** What a navigation closes of the sidebar when it lies over the page. */
export const withoutOverlay = ({
  compact,
  sessionNavigationOpen,
}: WindowState): Pick<WindowState, 'navigationOpen' | 'sessionNavigationOpen'> => ({
  navigationOpen: false,
  sessionNavigationOpen: sessionNavigationOpen && !compact,
})
