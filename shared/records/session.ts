import type { OpenResult } from './workspace.ts'

/** A stretch of timed work on one vesk or one group, run by one device. Instants are canonical ISO texts. */
export interface Session {
  id: string
  /** Only on a group session, together with `segments`. */
  groupId?: string
  segments?: Segment[]
  taskIntervals?: TaskInterval[]
  workspaceId: string | null
  /** The name of the vesk or group; it follows renames. */
  workspaceName: string
  startedAt: string
  stoppedAt: string | null
  log: string | null
  status: SessionStatus
  originDeviceId: string
  discardedAt?: string
}

/** `discarded` is the trash. */
export type SessionStatus = 'active' | 'completed' | 'discarded'

/** The vesk for which the time counts; without one, it counts for the group itself. */
export interface Segment {
  startedAt: string
  stoppedAt: string | null
  workspaceId: string | null
  workspaceName: string | null
  source: 'selected' | 'corrected'
}

export interface TaskInterval {
  itemId: string
  title: string
  startedAt: string
  stoppedAt: string | null
}

/** The result of a start: the stored session, and whether its resources opened. */
export interface StartResult {
  session: Session
  results: OpenResult[]
  /** Why the other applications could not be hidden. */
  shadeError?: string
}

/** A group session's time as the user corrected it at the stop; `expected` is what the window showed. */
export interface AllocationEdit {
  expected: Segment[]
  segments: { startedAt: string; workspaceId: string | null }[]
}

export interface TaskWorkEntry extends TaskInterval {
  sessionId: string
  sessionName: string
  status: SessionStatus
}

export interface TrashedSession extends Session {
  /** When it is deleted for good. */
  purgeAt: string
}

/** How long sessions on one vesk usually take, over the last `count` of them. */
export interface SessionAverage {
  minutes: number
  count: number
}

/** What the session records right now: within a group also the vesk chosen last. */
export function recordingLabel(session: Pick<Session, 'groupId' | 'segments' | 'workspaceName'>): string {
  const vesk = session.groupId ? session.segments?.at(-1)?.workspaceName : null
  return vesk ? `${session.workspaceName} › ${vesk}` : session.workspaceName
}

export function elapsedMs(session: Pick<Session, 'startedAt' | 'stoppedAt'>, now: number): number {
  const end = session.stoppedAt ? Date.parse(session.stoppedAt) : now
  return Math.max(0, end - Date.parse(session.startedAt))
}

/** When a discarded session went to the trash. Older rows have no time of their own for that. */
export const binnedAt = ({ discardedAt, stoppedAt, startedAt }: Session): string =>
  discardedAt ?? stoppedAt ?? startedAt
