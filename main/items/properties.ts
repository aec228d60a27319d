import { refusal } from '#shared/language/refusal.ts'
import {
  type Item,
  isNoteCategory,
  isPriority,
  type NoteCategory,
  type TaskPriority,
} from '#shared/records/item.ts'
import type { ItemCore } from './item-core.ts'
import { isCalendarDate } from './ladder.ts'

// Setters for single fields. Each checks only what the caller saw of its field, and never overwrites the rest
// of the item.

export async function setDeadline(
  core: ItemCore,
  id: string,
  date: string | null,
  seen: string | null,
): Promise<Item> {
  const item = await core.mustGet(id)
  if (item.kind !== 'task' || item.recur !== null) {
    throw refusal('onlyNonRecurringTasksCanHaveASeparateDeadline')
  }
  if (seen !== item.deadlineDate) throw refusal('theDeadlineChangedReviewItBeforeTryingAgain')
  if (date !== null && !validDate(date)) throw refusal('checkTheDeadlineDate')
  return core.write(item, { deadlineDate: date })
}

export async function setPriority(
  core: ItemCore,
  id: string,
  priority: TaskPriority | null,
  seen: TaskPriority | null,
): Promise<Item> {
  if (![priority, seen].every(value => value === null || isPriority(value))) {
    throw refusal('choosePriorityHighMediumLowOrNone')
  }
  const item = await core.mustGet(id)
  if (item.kind !== 'task') throw refusal('onlyTasksCanHaveAPriority')
  if (seen !== item.priority) throw refusal('thePriorityChangedReviewItBeforeTryingAgain')
  return core.write(item, { priority })
}

export async function setNoteCategory(
  core: ItemCore,
  id: string,
  category: NoteCategory | null,
  seen: NoteCategory | null,
): Promise<Item> {
  const item = await core.mustGet(id)
  if (item.kind !== 'note') throw refusal('onlyNotesCanHaveANoteCategory')
  if (category !== null && !isNoteCategory(category)) throw refusal('checkTheNoteCategory')
  if (seen !== item.noteCategory) throw refusal('theNoteCategoryChangedReviewItBeforeTryingAgain')
  return core.write(item, { noteCategory: category })
}

export const validDate = (date: unknown): date is string => isCalendarDate(date) && !date.startsWith('0000')
