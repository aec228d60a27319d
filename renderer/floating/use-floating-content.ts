import type { ConflictView } from '#shared/records/conflict.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'
import type { Item } from '#shared/records/item.ts'
import type { Session } from '#shared/records/session.ts'
import type { TableName } from '#shared/records/tables.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { useRead } from '../ui/use-read.ts'

export interface Content {
  workspaces: WorkspaceView[]
  item: Item | null
  /** The item's sync conflict, if there is one. */
  conflict: ConflictView | null
  /** Null once the timer's session has ended. */
  session: Session | null
  loaded: boolean
}

const SHOWN: TableName[] = ['items', 'resources', 'workspaces', 'workspace_groups', 'sessions', 'conflicts']

const NOT_LOADED: Content = { workspaces: [], item: null, conflict: null, session: null, loaded: false }

/** The window's content, kept up to date. While `paused`, as during a leave, nothing is read. */
export function useFloatingContent(
  target: FloatingTarget | null,
  paused: boolean,
): Content & { error: string; reload: (stored?: Session) => void } {
  const { value, error, reload, setValue } = useRead(() => read(target!), [target], {
    tables: SHOWN,
    onFocus: true,
    enabled: target !== null && !paused,
  })
  return {
    ...(value ?? NOT_LOADED),
    error,
    reload(stored) {
      // Shown at once, since the user may make the next choice before the read has answered.
      if (stored) setValue(shown => shown && { ...shown, session: stored })
      void reload()
    },
  }
}

async function read(target: FloatingTarget): Promise<Content> {
  const [workspaces, item, active, conflicts] = await Promise.all([
    orvanel.workspaces.list(),
    target.kind === 'item' ? orvanel.items.get(target.itemId) : null,
    target.kind === 'timer' ? orvanel.sessions.active() : null,
    target.kind === 'item' ? orvanel.conflicts.list() : [],
  ])
  return {
    workspaces,
    item: item ?? null,
    conflict: conflicts.find(({ rowId }) => target.kind === 'item' && rowId === target.itemId) ?? null,
    session: active && target.kind === 'timer' && active.id === target.sessionId ? active : null,
    loaded: true,
  }
}
