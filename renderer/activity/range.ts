import { addDays, toDate } from '#shared/dates/date-key.ts'
import type { ActivityEntry, ActivityRange } from '#shared/records/activity.ts'

/** The values of the two date fields. */
export interface Days {
  from: string
  to: string
}

/** From the first day's midnight to the end of the last day; null unless both are given and in order. */
export function rangeOf(days: Days): ActivityRange | null {
  if (!days.from || !days.to) return null
  const from = toDate(days.from).getTime()
  const to = toDate(addDays(days.to, 1)).getTime()
  return from >= 0 && from < to ? { from, to } : null
}

/** The milliseconds of an entry that lie inside the range. */
export const timeInRange = ({ startedAt, endedAt }: ActivityEntry, { from, to }: ActivityRange): number =>
  Math.max(0, Math.min(endedAt, to) - Math.max(startedAt, from))

export const observedTime = (entries: ActivityEntry[], range: ActivityRange): number =>
  entries.reduce((sum, entry) => sum + (entry.source === 'gap' ? 0 : timeInRange(entry, range)), 0)
