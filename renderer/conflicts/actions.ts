import type { ConflictView } from '#shared/records/conflict.ts'

export const isDeletedItem = ({ tableName, alive }: ConflictView): boolean => tableName === 'items' && !alive

export const canOpen = ({ tableName, alive }: ConflictView): boolean =>
  alive && (tableName === 'items' || tableName === 'workspaces')

/** `progress` is written only by older versions of the app, and alone is no reason to bring an item back. */
export function canRestore(conflict: ConflictView): boolean {
  const { fields } = conflict
  return isDeletedItem(conflict) && !(fields.length === 1 && fields[0] === 'progress')
}
