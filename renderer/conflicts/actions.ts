import { plainBody } from '#shared/body/plain-text.ts'
import type { ConflictView } from '#shared/records/conflict.ts'

export const isDeletedItem = ({ tableName, alive }: ConflictView): boolean => tableName === 'items' && !alive

export const canOpen = ({ tableName, alive }: ConflictView): boolean =>
  alive && (tableName === 'items' || tableName === 'workspaces')

/** Whether a deleted item can be restored. Not for `progress` alone, which only older versions of the app write. */
export function canRestore(conflict: ConflictView): boolean {
  const { fields } = conflict
  return isDeletedItem(conflict) && !(fields.length === 1 && fields[0] === 'progress') && holdsText(conflict)
}

/** False for a purged item: its text was removed too, so there is nothing to restore. */
function holdsText({ theirs, mine }: ConflictView): boolean {
  const { title, body, body_doc: bodyDoc } = { ...theirs, ...mine }
  // If the other device's row lacks the column, the item may still have a text.
  if (theirs && title === undefined) return true
  const text = (value: unknown) => (typeof value === 'string' ? value : null)
  return Boolean(text(title)?.trim() || plainBody({ body: text(body), bodyDoc: text(bodyDoc) }).trim())
}
