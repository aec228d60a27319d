import { type Item, projectable, UNTITLED } from '#shared/records/item.ts'
import type { Timebox } from '#shared/records/timebox.ts'

/** The event of a dated task; it lasts all day if there is no start time. */
export interface ItemProjectionSpec {
  itemId: string
  workspaceId: string | null
  title: string
  date: string
  startTime: string | null
  endTime: string | null
}

export interface TimeboxProjectionSpec {
  itemId: string
  timeboxId: string
  title: string
  workspaceId: string | null
  start: string
  end: string
}

export type ProjectionSpec = ItemProjectionSpec | TimeboxProjectionSpec

export type ProjectedTask = Pick<Item, 'id' | 'kind' | 'title' | 'workspaceId' | 'recur' | 'deletedAt'>
export type ProjectedItem = ProjectedTask & Pick<Item, 'dueDate' | 'startTime' | 'endTime'>
export type ProjectedTimebox = Pick<Timebox, 'id' | 'start' | 'end' | 'deletedAt'>

/** The event that an item should have, or null. A finished task keeps its event. */
export function itemSpec(item: ProjectedItem): ItemProjectionSpec | null {
  if (!projectable(item)) return null
  const { id: itemId, workspaceId, title, dueDate, startTime, endTime } = item
  return { itemId, workspaceId, title: title || UNTITLED, date: dueDate!, startTime, endTime }
}

/** The event that a timebox should have, or null. */
export function timeboxSpec(
  timebox: ProjectedTimebox,
  task: ProjectedTask | null | undefined,
): TimeboxProjectionSpec | null {
  if (timebox.deletedAt || !task || !isLiveOneOffTask(task)) return null
  // The order of the fields is part of the stored signature.
  return {
    itemId: task.id,
    timeboxId: timebox.id,
    title: task.title || UNTITLED,
    workspaceId: task.workspaceId,
    start: timebox.start,
    end: timebox.end,
  }
}

/** Equal for specs that give the same event. */
export const signatureOf = (spec: ProjectionSpec | null): string => JSON.stringify(spec)

export const sameProjection = (a: ProjectedItem, b: ProjectedItem): boolean =>
  signatureOf(itemSpec(a)) === signatureOf(itemSpec(b))

/** The key for finding a timebox's event; a task's event is found by the task's id. */
export const timeboxKey = (timeboxId: string): string => `timebox:${timeboxId}`

const isLiveOneOffTask = (item: ProjectedTask) => !item.deletedAt && item.kind === 'task' && !item.recur
