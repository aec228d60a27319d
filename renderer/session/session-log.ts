import type { Session, TaskInterval } from '#shared/records/session.ts'
import type { Workspace } from '#shared/records/workspace.ts'

/**
 * Adds a suggested task's title to the end of the log, unless the log has it already. The rest stays as it was typed.
 * Titles may contain commas: `titles` are all suggested ones, so that "우유" isn't found in "우유, 빵".
 */
export function withTitle(log: string, title: string, titles: readonly string[]): string {
  if (hasTitle(log, title, titles)) return log
  const typed = log.trimEnd()
  if (!typed) return title
  return typed.endsWith(',') ? `${typed} ${title}` : `${typed}, ${title}`
}

/** Whether the log has the title between its commas. */
function hasTitle(log: string, title: string, titles: readonly string[]): boolean {
  const longestFirst = titles.toSorted((one, other) => other.length - one.length)
  for (let at = 0; at <= log.length; ) {
    const start = at + log.slice(at).search(/\S|$/)
    const found = longestFirst.find(
      known => log.startsWith(known, start) && /^\s*(,|$)/.test(log.slice(start + known.length)),
    )
    if (found === title) return true
    const comma = log.indexOf(',', start + (found?.length ?? 0))
    if (comma < 0) return false
    at = comma + 1
  }
  return false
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
