/** A write that another device's write has overridden, recorded by the server. */
export interface Conflict {
  id: string
  tableName: string
  rowId: string
  /** The device that uploaded the losing write. */
  deviceId: string
  fields: string[]
  /** The whole row as the other device left it; null when there was none. */
  theirs: Record<string, unknown> | null
  /** The columns of the losing write, and the kind of write in `op`. */
  mine: Record<string, unknown>
  createdAt: string
  resolvedAt: string | null
}

export interface ConflictView extends Conflict {
  /** The name under which the conflict pane shows the row. */
  subject: string
  /** Whether the row exists on this device and isn't deleted. */
  alive: boolean
  fromThisDevice: boolean
}
