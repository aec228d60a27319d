import { refusal } from '#shared/language/refusal.ts'
import type { AllocationEdit, Segment, Session, TaskInterval } from '#shared/records/session.ts'

export const openSegment = (startedAt: string, workspace: { id: string; name: string } | null): Segment => ({
  startedAt,
  stoppedAt: null,
  workspaceId: workspace?.id ?? null,
  workspaceName: workspace?.name ?? null,
  source: 'selected',
})

/** Ends the session's open task interval and its last segment. */
export function closeSession(session: Session, at: string): Session {
  const { segments, taskIntervals } = session
  return {
    ...session,
    ...(segments && { segments: segments.with(-1, { ...segments.at(-1)!, stoppedAt: at }) }),
    ...(taskIntervals && { taskIntervals: closeTaskIntervals(taskIntervals, at) }),
  }
}

export const closeTaskIntervals = (intervals: TaskInterval[], at: string): TaskInterval[] =>
  intervals.map(interval => (interval.stoppedAt === null ? { ...interval, stoppedAt: at } : interval))

/**
 * The segments as the user corrected them, each ending where the next begins and the last left open. `names`
 * holds the vesks that may be chosen.
 */
export function correctedSegments(
  edited: AllocationEdit['segments'],
  names: ReadonlyMap<string | null, string | null>,
  start: number,
  end: number,
): Segment[] {
  let previous = start
  const segments = edited.map((entry, index): Segment => {
    const workspaceName = names.get(entry?.workspaceId)
    if (typeof entry?.startedAt !== 'string' || workspaceName === undefined) {
      throw refusal('timeSpansOrVesk')
    }
    const given = Date.parse(entry.startedAt)
    // The user types whole seconds, while a recorded start has milliseconds.
    const at = given === previous - (previous % 1000) ? previous : given
    if (!(at >= previous && at <= end) || (index === 0 && at !== start)) {
      throw refusal('timeSpansOrder')
    }
    previous = at
    return {
      startedAt: new Date(at).toISOString(),
      stoppedAt: null,
      workspaceId: entry.workspaceId,
      workspaceName,
      source: 'corrected',
    }
  })
  return segments.map((segment, index) => ({
    ...segment,
    stoppedAt: segments[index + 1]?.startedAt ?? null,
  }))
}
