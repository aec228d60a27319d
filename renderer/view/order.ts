import { horizonRung, horizonStart } from '#shared/dates/horizon.ts'
import type { Item } from '#shared/records/item.ts'

export const byText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** The first day on which a task could be due: its date, or the beginning of its horizon; '' without either. */
export function whenKey({ dueDate, horizon }: Pick<Item, 'dueDate' | 'horizon'>): string {
  return dueDate ?? (horizon ? startOf(horizon) : '')
}

// A list compares each task many times, and all its horizons are a few dozen.
const starts = new Map<string, string>()

function startOf(horizon: string): string {
  const start = starts.get(horizon) ?? (horizonRung(horizon) ? horizonStart(horizon) : '')
  starts.set(horizon, start)
  return start
}
