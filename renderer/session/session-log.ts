import type { Session, TaskInterval } from '#shared/records/session.ts'
import type { Workspace } from '#shared/records/workspace.ts'

/** Appends a task's title to the log, unless the log has it already. */
export function withTitle(log: string, title: string): string {
  // Not the comma of 3,000.
  const entries = log.split(/(?<!\d),|,(?!\d)/).flatMap(entry => entry.trim() || [])
  return entries.includes(title) ? log : [...entries, title].join(', ')
}

/** The vesks whose finished tasks are suggested for the log. */
export function loggedVesks(session: Session, workspaces: readonly Workspace[]): string[] {
  if (!session.groupId) return session.workspaceId ? [session.workspaceId] : []
  const members = workspaces.filter(({ groupId }) => groupId === session.groupId).map(({ id }) => id)
  const recorded = (session.segments ?? []).flatMap(({ workspaceId }) => workspaceId ?? [])
  return [...new Set([...members, ...recorded])]
}

export interface TaskTotal {
  itemId: string
  title: string
  ms: number
}

/** The total time of each task, in order of first use. */
export function taskTotals(intervals: readonly TaskInterval[], now: number): TaskTotal[] {
  const totals = new Map<string, TaskTotal>()
  for (const { itemId, title, startedAt, stoppedAt } of intervals) {
    const total = totals.get(itemId) ?? { itemId, title, ms: 0 }
    const end = stoppedAt ? Date.parse(stoppedAt) : now
    total.ms += Math.max(0, end - Date.parse(startedAt))
    totals.set(itemId, total)
  }
  return [...totals.values()]
}
