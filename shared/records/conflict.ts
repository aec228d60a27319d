/** Two devices' writes to one row, of which one has replaced the other. Recorded by the server. */
export interface Conflict {
  id: string
  tableName: string
  rowId: string
  /** The device that uploaded `mine`. */
  deviceId: string
  fields: string[]
  /** The whole row as the other device left it; null when there was none. */
  theirs: Record<string, unknown> | null
  /** The columns of the uploaded write, and its kind in `op`. */
  mine: Record<string, unknown>
  createdAt: string
  resolvedAt: string | null
}

/** Whether the server ignored the upload because the row was deleted. Otherwise it has replaced `theirs`. */
export const isRefused = ({ theirs, mine }: Conflict): boolean =>
  !theirs || (theirs.deleted_at != null && mine.deleted_at !== null)

export interface ConflictView extends Conflict {
  /** The name under which the conflict pane shows the row. */
  subject: string
  /** Whether the row exists on this device and isn't deleted. */
  alive: boolean
  /**
   * The row as this device stores it now, also while it is in the trash. Null if there is none. A purged item
   * has the text with which it would be restored.
   */
  stored: Record<string, unknown> | null
  fromThisDevice: boolean
}
