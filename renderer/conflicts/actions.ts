import { plainBody } from '#shared/body/plain-text.ts'
import type { ConflictView } from '#shared/records/conflict.ts'

export const isDeletedItem = ({ tableName, alive }: ConflictView): boolean => tableName === 'items' && !alive

export const canOpen = ({ tableName, alive }: ConflictView): boolean =>
  alive && (tableName === 'items' || tableName === 'workspaces')

/** `progress` is written only by older versions of the app, and alone is no reason to bring an item back. */
export function canRestore(conflict: ConflictView): boolean {
  const { fields } = conflict
  return isDeletedItem(conflict) && !(fields.length === 1 && fields[0] === 'progress') && holdsText(conflict)
}

/** What was deleted for good has been emptied as well: then there is nothing to make a new item of. */
function holdsText({ theirs, mine }: ConflictView): boolean {
  const { title, body, body_doc: bodyDoc } = { ...theirs, ...mine }
  // A row of the other side without the column doesn't say that the item was empty.
  if (theirs && title === undefined) return true
  const text = (value: unknown) => (typeof value === 'string' ? value : null)
  return Boolean(text(title)?.trim() || plainBody({ body: text(body), bodyDoc: text(bodyDoc) }).trim())
}
