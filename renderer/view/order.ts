import { horizonRung, horizonStart } from '#shared/dates/horizon.ts'
import type { Item } from '#shared/records/item.ts'

export const byText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** The sort key of a task's schedule: its due date, or the first day of its horizon, or ''. */
export function whenKey({ dueDate, horizon }: Pick<Item, 'dueDate' | 'horizon'>): string {
  return dueDate ?? (horizon ? startOf(horizon) : '')
}

// Cached: sorting a list asks for the same few horizons many times.
const starts = new Map<string, string>()

function startOf(horizon: string): string {
  const start = starts.get(horizon) ?? (horizonRung(horizon) ? horizonStart(horizon) : '')
  starts.set(horizon, start)
  return start
}
