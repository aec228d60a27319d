import type { Item } from '#shared/records/item.ts'
import { compareTaskSchedule } from '../view/task-order.ts'

/**
 * The order of a list's tasks, as ids: first by schedule, and then as before, with new tasks at the end. So a task
 * doesn't move when the user completes or postpones it.
 */
export function veskTaskOrder(items: readonly Item[], previous?: readonly string[]): string[] {
  if (!previous) return [...items].sort(compareTaskSchedule).map(({ id }) => id)
  const ids = new Set(items.map(({ id }) => id))
  const known = new Set(previous)
  return [...previous.filter(id => ids.has(id)), ...[...ids].filter(id => !known.has(id))]
}
