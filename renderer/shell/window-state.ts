import type { AccountStatus } from '#shared/records/account.ts'
import type { CalendarStatus, PlanBlock } from '#shared/records/calendar.ts'
import type { ConflictView } from '#shared/records/conflict.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import type { Group } from '#shared/records/group.ts'
import type { Session } from '#shared/records/session.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import type { OpenResult, WorkspaceView } from '#shared/records/workspace.ts'
import type { Binned } from '../navigation/binned-items.ts'
import { createHistory, type History, type Route, replaceRoute } from '../navigation/history.ts'
import type {
  CalendarFocus,
  ConnectionsRequest,
  RevealImage,
  RhythmRequest,
  SessionMode,
} from '../navigation/requests.ts'
import { Store } from '../ui/store.ts'

/** The state of the main window. */
export interface WindowState {
  account: AccountStatus | null
  /** The start-up is over, with the account's data or without. */
  loaded: boolean
  /** The error that stopped the start-up. */
  bootError: string | null
  /** The account's data may be read. Never becomes true again, since a change of account restarts the app. */
  dataReady: boolean
  /** The user has navigated, so the start-up no longer chooses the vesk to show. */
  userPicked: boolean

  workspaces: WorkspaceView[]
  groups: Group[]
  conflicts: ConflictView[]
  syncStatus: SyncStatus | null
  sessionsElsewhere: Session[]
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
  /** A vesk or group is being created. Meanwhile, the next name can be typed in the sidebar. */
  creating: boolean
  restoredVisitId: string | null
  navigationNotice: string | null
  itemsNotice: string | null
  calendarFocus: CalendarFocus | null
  revealImage: RevealImage | null
  floatingError: string | null
  /** The last item or picture that went to the trash, while that can be undone. */
  binned: Binned | null
  conflictsOpen: boolean
  settingsOpen: boolean
  rhythmRequest: RhythmRequest | null
  connectionsRequest: ConnectionsRequest | null

  session: Session | null
  mode: SessionMode
  starting: boolean
  openResults: OpenResult[]
  shadeError: string | null
  targetError: string | null
  /** The start of a group session will be allocated to the next vesk opened. */
  firstPick: boolean
  binnedSession: string | null
  /** How often a session has started or ended. Each time, the page fades in. */
  sessionChanges: number

  /** A leave is in progress, and the window is inert. */
  leaving: boolean

  compact: boolean
  /** Whether the sidebar is open, stored for each situation: a narrow window, a wide one, and a vesk's session. */
  navigationOpen: boolean
  desktopNavigationOpen: boolean
  sessionNavigationOpen: boolean
  /** Increased by each request to open the sidebar's field for a new vesk. */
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
  sessionsElsewhere: [],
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
  creating: false,
  restoredVisitId: null,
  navigationNotice: null,
  itemsNotice: null,
  calendarFocus: null,
  revealImage: null,
  floatingError: null,
  binned: null,
  conflictsOpen: false,
  settingsOpen: false,
  rhythmRequest: null,
  connectionsRequest: null,

  session: null,
  mode: 'running',
  starting: false,
  openResults: [],
  shadeError: null,
  targetError: null,
  firstPick: false,
  binnedSession: null,
  sessionChanges: 0,

  leaving: false,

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
  // Otherwise, Undo for an earlier session would seem to belong to this one.
  binnedSession: null,
} satisfies Partial<WindowState>

/** Whether a navigation, the start of a session or a leave is in progress. */
export const busy = ({
  navigating,
  starting,
  leaving,
}: Pick<WindowState, 'navigating' | 'starting' | 'leaving'>): boolean => navigating || starting || leaving

/** Changes the current visit's route. Returns the state to set. */
export const patchRoute = (
  { history }: WindowState,
  patch: Partial<Route>,
): Pick<WindowState, 'history'> => ({
  history: replaceRoute(history, patch),
})

/** Whether a vesk's session is running, which hides the sidebar. */
export const isFolding = ({ session }: Pick<WindowState, 'session'>): boolean =>
  session !== null && !session.groupId

/** The state after a navigation, which closes a sidebar that covers the page. */
export const withoutOverlay = ({
  compact,
  sessionNavigationOpen,
}: WindowState): Pick<WindowState, 'navigationOpen' | 'sessionNavigationOpen'> => ({
  navigationOpen: false,
  sessionNavigationOpen: sessionNavigationOpen && !compact,
})
