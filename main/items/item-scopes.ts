import { addDays } from '#shared/dates/date-key.ts'
import type { CalendarScope, DayRange, ItemScope } from '#shared/records/item-list.ts'
import { searchWords } from '#shared/search-words.ts'

/** Part of a WHERE clause, with the values that it binds. */
export interface Condition {
  sql: string
  params: string[]
}

/**
 * Open, or finished at the bound instant or later. All notes count, since none is ever done, and all
 * repeating tasks, since their completions are stored in other fields.
 */
export const CURRENT = "(done <> 1 OR kind = 'note' OR recur IS NOT NULL OR completed_at >= ?)"

/** In the bound vesk, unless that is deleted. */
export const IN_VESK = 'workspace_id = (SELECT id FROM workspaces WHERE id = ? AND deleted_at IS NULL)'

export const ONE_OFF_TASK = "kind = 'task' AND coalesce(recur, '') = ''"

/** The rows of `items` in a scope, without deleted ones. For a search it selects more than the matches. */
export function scopeCondition(scope: ItemScope, midnight: string): Condition {
  switch (scope.of) {
    case 'current':
      return scope.workspaceId === undefined
        ? { sql: CURRENT, params: [midnight] }
        : { sql: `${IN_VESK} AND ${CURRENT}`, params: [scope.workspaceId, midnight] }
    case 'unscheduled':
      return { sql: `${ONE_OFF_TASK} AND done <> 1 AND (due_date IS NULL OR start_time IS NULL)`, params: [] }
    default:
      return calendarCondition(scope)
  }
}

function calendarCondition(scope: CalendarScope): Condition {
  if (scope.of === 'days') {
    const { first, end } = widened(scope)
    return {
      sql: `${ONE_OFF_TASK} AND id IN (
              SELECT id FROM items WHERE due_date >= ? AND due_date < ?
              UNION ALL
              SELECT item_id FROM task_timeboxes WHERE deleted_at IS NULL AND end_at > ? AND start_at < ?)`,
      params: [first, end, first, end],
    }
  }
  const patterns = searchWords(scope.query).map(lettersInOrder)
  return {
    sql: `${ONE_OFF_TASK}
          AND (due_date IS NOT NULL OR id IN (SELECT item_id FROM task_timeboxes WHERE deleted_at IS NULL))
          ${patterns.map(() => 'AND (title LIKE ? OR body LIKE ?)').join(' ')}`,
    params: patterns.flatMap(pattern => [pattern, pattern]),
  }
}

/** A day more on each side: a task may run past midnight, and the calendar may show another time zone than UTC. */
const widened = ({ first, end }: DayRange): DayRange => ({ first: addDays(first, -1), end: addDays(end, 1) })

/**
 * A LIKE pattern for the word in markdown, which can have marks and escapes between its letters. LIKE ignores
 * case only in ASCII, so other letters with upper and lower case are left out.
 */
const lettersInOrder = (word: string) => `%${(word.match(/[a-z0-9\p{Lo}]/gu) ?? []).join('%')}%`
