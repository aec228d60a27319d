import type { AllocationEdit, Segment, Session } from '#shared/records/session.ts'
import type { Workspace } from '#shared/records/workspace.ts'

export type EditedSegment = AllocationEdit['segments'][number]

/** Time that counts for the group itself; the interface has this text in Korean only. */
const NO_VESK = '베스크 구분 없음'
/** What can be cut in two: each half keeps a whole second. */
const SHORTEST_MS = 2000

export interface VeskTotal {
  name: string
  ms: number
}

/** The time each vesk of a group session took, in the order in which they were chosen. */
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

/** The vesks that a session's time can count for: those it recorded, and the group's present ones. */
export function knownVesks(session: Session, workspaces: readonly Workspace[]): Map<string, string> {
  const recorded = (session.segments ?? []).flatMap(({ workspaceId, workspaceName }) =>
    workspaceId ? [[workspaceId, workspaceName ?? ''] as const] : [],
  )
  const members = workspaces
    .filter(({ groupId }) => groupId === session.groupId)
    .map(({ id, name }) => [id, name] as const)
  return new Map([...recorded, ...members])
}

/** The division as corrected so far, with the names and ends that follow from it; null while a start is missing. */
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

/** The session's division has changed since the edit began. */
export const isOutdated = (edit: AllocationEdit, session: Session): boolean =>
  JSON.stringify(edit.expected) !== JSON.stringify(session.segments)

export function canSplit(segments: readonly EditedSegment[], index: number, now: number): boolean {
  if (segments.some(({ startedAt }) => !isInstant(startedAt))) return false
  const { begin, end } = span(segments, index, now)
  return end - begin >= SHORTEST_MS
}

/** Cuts a stretch in the middle, at a whole second; both halves count for the same vesk. */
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

/** An instant as the value of a date and time field, to the second; empty when it isn't one. */
export function localTime(iso: string): string {
  const date = new Date(iso)
  if (Number.isNaN(date.getTime())) return ''
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())]
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two)
  return `${day.join('-')}T${time.join(':')}`
}

/** The instant of a date and time field, or an empty text while it holds none. */
export function fromLocalTime(value: string): string {
  const date = new Date(value)
  return value === '' || Number.isNaN(date.getTime()) ? '' : date.toISOString()
}
