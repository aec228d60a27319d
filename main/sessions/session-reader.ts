import { refusal } from '#shared/language/refusal.ts'
import { fieldsOf, isCanonicalInstant, isInstant, isText } from '#shared/records/reading.ts'
import type { Segment, Session, SessionStatus, TaskInterval } from '#shared/records/session.ts'

/** More segments or task intervals than this are refused, both when a session grows and when it is read. */
export const MAX_ENTRIES = 10_000

export interface SessionRow {
  id: string
  groupId: string | null
  segments: string | null
  taskIntervals: string | null
  workspaceId: string | null
  workspaceName: string
  startedAt: string
  stoppedAt: string | null
  log: string | null
  status: SessionStatus
  originDeviceId: string
  discardedAt: string | null
}

/** Reads a stored session, or refuses it as a whole: its times are written to the user's calendar. */
export function toSession(row: SessionRow): Session {
  if (row.groupId && row.segments === null) throw refusal('groupSessionTimes')
  const segments = row.segments === null ? undefined : readSegments(row.segments)
  if (segments && !matches(segments, row)) throw refusal('sessionTimesDiffer')
  const taskIntervals = row.taskIntervals === null ? undefined : readTaskIntervals(row.taskIntervals, row)
  return {
    id: row.id,
    ...(row.groupId && { groupId: row.groupId }),
    ...(segments && { segments }),
    ...(taskIntervals && { taskIntervals }),
    workspaceId: row.workspaceId,
    workspaceName: row.workspaceName,
    startedAt: row.startedAt,
    stoppedAt: row.stoppedAt,
    log: row.log,
    status: row.status,
    originDeviceId: row.originDeviceId,
    ...(row.discardedAt && { discardedAt: row.discardedAt }),
  }
}

const matches = (segments: Segment[], row: SessionRow): boolean =>
  Boolean(row.groupId) &&
  row.workspaceId === null &&
  segments[0]?.startedAt === row.startedAt &&
  segments.at(-1)?.stoppedAt === row.stoppedAt &&
  (row.status === 'active') === (row.stoppedAt === null)

export function readSegments(text: string): Segment[] {
  const list: unknown = JSON.parse(text)
  if (!Array.isArray(list) || list.length < 1 || list.length > MAX_ENTRIES || !list.every(isSegment)) {
    throw refusal('sessionTimes')
  }
  return list
}

function isSegment(value: unknown, index: number, list: unknown[]): value is Segment {
  const { startedAt, stoppedAt, workspaceId, workspaceName, source } = fieldsOf(value)
  const previous = list[index - 1] as Segment | undefined
  return (
    isInstant(startedAt) &&
    (stoppedAt === null
      ? index === list.length - 1
      : isInstant(stoppedAt) && Date.parse(stoppedAt) >= Date.parse(startedAt)) &&
    (workspaceId === null ? workspaceName === null : isText(workspaceId) && isText(workspaceName)) &&
    (source === 'selected' || source === 'corrected') &&
    (!previous || previous.stoppedAt === startedAt)
  )
}

export function readTaskIntervals(
  text: string,
  session: Pick<Session, 'startedAt' | 'stoppedAt' | 'status'>,
): TaskInterval[] {
  const list: unknown = JSON.parse(text)
  const start = Date.parse(session.startedAt)
  const stop = session.stoppedAt === null ? Number.POSITIVE_INFINITY : Date.parse(session.stoppedAt)
  const active = session.status === 'active'

  // `previous` is the earliest start of the next interval; comparing an unreadable date gives false.
  let previous = start
  const fits = (value: unknown, index: number, { length }: unknown[]): value is TaskInterval => {
    const { itemId, title, startedAt, stoppedAt } = fieldsOf(value)
    if (!isText(itemId) || !itemId || !isText(title) || !title.trim() || !isCanonicalInstant(startedAt))
      return false
    const from = Date.parse(startedAt)
    if (!(from >= previous && from <= stop)) return false
    if (stoppedAt === null) return active && index === length - 1
    if (!isCanonicalInstant(stoppedAt)) return false
    previous = Date.parse(stoppedAt)
    return previous >= from && previous <= stop
  }

  const readable =
    Array.isArray(list) &&
    list.length <= MAX_ENTRIES &&
    stop >= start &&
    active === (session.stoppedAt === null) &&
    list.every(fits)
  if (!readable) throw refusal('taskIntervals')
  return list
}
