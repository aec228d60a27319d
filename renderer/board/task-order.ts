import type { Item } from '#shared/records/item.ts'
import { compareTaskSchedule } from '../view/task-order.ts'

/**
 * The order of a list's tasks, as ids: by schedule at first, and from then on as it was, with what is new at the
 * end. A task that is done or put off stays under the hand that did it.
 */
export function veskTaskOrder(items: readonly Item[], previous?: readonly string[]): string[] {
  if (!previous) return [...items].sort(compareTaskSchedule).map(({ id }) => id)
  const ids = new Set(items.map(({ id }) => id))
  const known = new Set(previous)
  return [...previous.filter(id => ids.has(id)), ...[...ids].filter(id => !known.has(id))]
}
