import { uiLocale } from '#shared/language/locale.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { byText, whenKey } from './order.ts'
import type { TaskViewConfig } from './task-view.ts'

type Order = (a: ItemSummary, b: ItemSummary) => number

/** Earliest first, undated tasks last. */
export const compareTaskSchedule: Order = (a, b) =>
  blankLast(whenKey(a), whenKey(b)) || byText(a.createdAt, b.createdAt) || byText(a.id, b.id)

/** Open tasks by schedule, then the done ones, last completed first. */
export function scheduleOrder(items: readonly ItemSummary[]): ItemSummary[] {
  const open = items.filter(item => !item.done).sort(compareTaskSchedule)
  const done = items.filter(item => item.done).sort(lastCompleted)
  return [...open, ...done]
}

export function listOrder(
  items: readonly ItemSummary[],
  sort: NonNullable<TaskViewConfig['sort']> = 'schedule',
): ItemSummary[] {
  if (sort === 'schedule') return scheduleOrder(items)
  const compare = { deadline: nextDeadline, created: newest, title: byTitle(item => item.title) }[sort]
  return [...items].sort((a, b) => Number(a.done) - Number(b.done) || compare(a, b))
}

export const newest: Order = (a, b) => byText(b.createdAt, a.createdAt) || byText(a.id, b.id)

const nextDeadline: Order = (a, b) => blankLast(a.deadlineDate ?? '', b.deadlineDate ?? '') || newest(a, b)

const lastCompleted: Order = (a, b) => byText(b.completedAt ?? '', a.completedAt ?? '') || byText(a.id, b.id)

/** Sorts by title, by the rules of the window's language. */
export function byTitle(titleOf: (item: ItemSummary) => string): Order {
  const { compare } = new Intl.Collator(uiLocale())
  return (a, b) => compare(titleOf(a), titleOf(b)) || byText(a.id, b.id)
}

const blankLast = (a: string, b: string) => Number(a === '') - Number(b === '') || byText(a, b)
