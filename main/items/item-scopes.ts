import { addDays } from '#shared/dates/date-key.ts'
import type { DayRange, ItemScope, TaskSearch } from '#shared/records/item-list.ts'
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

const IN_NO_VESK = "coalesce(workspace_id, '') NOT IN (SELECT id FROM workspaces WHERE deleted_at IS NULL)"

export const ONE_OFF_TASK = "kind = 'task' AND coalesce(recur, '') = ''"

/** The rows of `items` in a scope, without deleted ones. */
export function scopeCondition(scope: ItemScope, midnight: string): Condition {
  switch (scope.of) {
    case 'vesk':
      return { sql: `${IN_VESK} AND ${CURRENT}`, params: [scope.workspaceId, midnight] }
    case 'current':
      return { sql: CURRENT, params: [midnight] }
    case 'unscheduled':
      return { sql: `${ONE_OFF_TASK} AND done <> 1 AND (due_date IS NULL OR start_time IS NULL)`, params: [] }
    case 'days':
      return onCalendar(scope)
  }
}

/** Selects every match and some other tasks: the caller still has to look for the words. */
export function searchCondition({ query, where, ...days }: TaskSearch): Condition {
  const conditions = [onCalendar(days), ...searchWords(query).map(holdsLetters)]
  if (where === 'none') conditions.push({ sql: IN_NO_VESK, params: [] })
  else if (where !== 'all') conditions.push({ sql: IN_VESK, params: [where] })
  return {
    sql: conditions.map(({ sql }) => sql).join(' AND '),
    params: conditions.flatMap(({ params }) => params),
  }
}

const AFTER_ALL_DAYS = '~'

/**
 * One-off tasks on some days, or on any. Includes a day more on each side: a task may run past midnight, and the
 * calendar may show another time zone than UTC.
 */
function onCalendar({ first, end }: Partial<DayRange>): Condition {
  const from = first ? addDays(first, -1) : ''
  const to = end ? addDays(end, 1) : AFTER_ALL_DAYS
  return {
    sql: `${ONE_OFF_TASK} AND id IN (
            SELECT id FROM items WHERE due_date >= ? AND due_date < ?
            UNION ALL
            SELECT item_id FROM task_timeboxes WHERE deleted_at IS NULL AND end_at > ? AND start_at < ?)`,
    params: [from, to, from, to],
  }
}

/**
 * Whether a task has the letters of a word in their order. Markdown can have marks and escapes between them. LIKE
 * ignores case only in ASCII, so other letters with upper and lower case are left out.
 */
function holdsLetters(word: string): Condition {
  const pattern = `%${(word.match(/[a-z0-9\p{Lo}]/gu) ?? []).join('%')}%`
  return { sql: '(title LIKE ? OR body LIKE ?)', params: [pattern, pattern] }
}
