import type { AllocationEdit, Segment, Session } from '#shared/records/session.ts'
import type { Workspace } from '#shared/records/workspace.ts'

export type EditedSegment = AllocationEdit['segments'][number]

/** The name for time that is allocated to no vesk, in every language. */
const NO_VESK = '베스크 구분 없음'
/** The shortest interval that can be split, since each half needs a whole second. */
const SHORTEST_MS = 2000

export interface VeskTotal {
  name: string
  ms: number
}

/** The total time of each vesk in a group session, in order of first use. */
export function allocationTotals({ segments = [] }: Pick<Session, 'segments'>, now: number): VeskTotal[] {
  const totals = new Map<string | null, VeskTotal>()
  for (const { workspaceId, workspaceName, startedAt, stoppedAt } of segments) {
    const total = totals.get(workspaceId) ?? { name: workspaceName ?? NO_VESK, ms: 0 }
    const end = stoppedAt ? Date.parse(stoppedAt) : now
    total.ms += Math.max(0, end - Date.parse(startedAt))
    totals.set(workspaceId, total)
  }
  return [...totals.values()]
}

/** The vesks to which a session's time can be allocated: those already recorded, and the group's current ones. */
export function knownVesks(session: Session, workspaces: readonly Workspace[]): Map<string, string> {
  const recorded = (session.segments ?? []).flatMap(({ workspaceId, workspaceName }) =>
    workspaceId ? [[workspaceId, workspaceName ?? ''] as const] : [],
  )
  const members = workspaces
    .filter(({ groupId }) => groupId === session.groupId)
    .map(({ id, name }) => [id, name] as const)
  return new Map([...recorded, ...members])
}

/** The edited segments with their names and ends; null while a start time is invalid. */
export function asSegments(edited: readonly EditedSegment[], names: Map<string, string>): Segment[] | null {
  if (edited.some(({ startedAt }) => !isInstant(startedAt))) return null
  return edited.map(({ startedAt, workspaceId }, index) => ({
    startedAt,
    stoppedAt: edited[index + 1]?.startedAt ?? null,
    workspaceId,
    workspaceName: workspaceId ? (names.get(workspaceId) ?? null) : null,
    source: 'corrected',
  }))
}

export const openEdit = (segments: Segment[]): AllocationEdit => ({
  expected: segments,
  segments: segments.map(({ startedAt, workspaceId }) => ({ startedAt, workspaceId })),
})

/** Whether the user has corrected anything since the edit was opened. */
export const isCorrected = ({ expected, segments }: AllocationEdit): boolean =>
  JSON.stringify(segments) !== JSON.stringify(openEdit(expected).segments)

/** The edit with the segments that were recorded since it started, as after a change of the vesk. */
export function withNewSegments(edit: AllocationEdit, { segments = [] }: Session): AllocationEdit {
  const { expected } = edit
  const isRecorded = ({ startedAt, workspaceId }: Segment, index: number) =>
    segments[index]?.startedAt === startedAt && segments[index].workspaceId === workspaceId
  if (!expected.every(isRecorded)) return edit
  const added = openEdit(segments.slice(expected.length))
  return { expected: segments, segments: [...edit.segments, ...added.segments] }
}

/** Whether the session's segments have changed since the edit started. */
export const isOutdated = (edit: AllocationEdit, session: Session): boolean =>
  JSON.stringify(edit.expected) !== JSON.stringify(session.segments)

export function canSplit(segments: readonly EditedSegment[], index: number, now: number): boolean {
  if (segments.some(({ startedAt }) => !isInstant(startedAt))) return false
  const { begin, end } = span(segments, index, now)
  return end - begin >= SHORTEST_MS
}

/** Splits a segment in the middle, at a whole second. Both halves keep the vesk. */
export function split(segments: readonly EditedSegment[], index: number, now: number): EditedSegment[] {
  if (!canSplit(segments, index, now)) return [...segments]
  const { begin, end } = span(segments, index, now)
  const middle = Math.floor((begin + end) / 2000) * 1000
  return segments.toSpliced(index + 1, 0, {
    ...segments[index]!,
    startedAt: new Date(middle).toISOString(),
  })
}

function span(segments: readonly EditedSegment[], index: number, now: number) {
  const next = segments[index + 1]
  return { begin: Date.parse(segments[index]!.startedAt), end: next ? Date.parse(next.startedAt) : now }
}

const isInstant = (iso: string): boolean => !Number.isNaN(Date.parse(iso))

/** An ISO time as the value of a date and time field, with seconds; '' if it is invalid. */
export function localTime(iso: string): string {
  const date = new Date(iso)
  if (Number.isNaN(date.getTime())) return ''
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())]
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two)
  return `${day.join('-')}T${time.join(':')}`
}

/** The ISO time for the value of a date and time field; '' if it is empty or invalid. */
export function fromLocalTime(value: string): string {
  const date = new Date(value)
  return value === '' || Number.isNaN(date.getTime()) ? '' : date.toISOString()
}
