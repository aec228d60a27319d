import { useCallback, useEffect, useRef, useState } from 'react'
import type { ConflictView } from '#shared/records/conflict.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'
import type { Item } from '#shared/records/item.ts'
import type { Session } from '#shared/records/session.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { stripIpcError } from '../ui/ipc-error.ts'

export interface Content {
  workspaces: WorkspaceView[]
  item: Item | null
  /** What another device made of the same item. */
  conflict: ConflictView | null
  /** Null once the timer's session has ended. */
  session: Session | null
  loaded: boolean
}

const SHOWN = new Set(['items', 'resources', 'workspaces', 'workspace_groups', 'sessions', 'conflicts'])

/** What the target is now, read again whenever it may have changed; nothing is read while the window stands still. */
export function useFloatingContent(
  target: FloatingTarget | null,
  still: boolean,
): Content & { error: string; reload: () => void } {
  const [content, setContent] = useState<Content>({
    workspaces: [],
    item: null,
    conflict: null,
    session: null,
    loaded: false,
  })
  const asked = useRef(0)
  const [error, setError] = useState('')

  const reload = useCallback(async () => {
    if (!target || still) return
    asked.current += 1
    const number = asked.current
    try {
      const next = await read(target)
      if (number !== asked.current) return
      setContent(next)
      setError('')
    } catch (failure) {
      if (number === asked.current) setError(stripIpcError(String(failure)))
    }
  }, [target, still])

  useEffect(() => {
    reload()
    const stop = orvanel.data.onChanged(({ tables }) => {
      if (tables.some(table => SHOWN.has(table))) reload()
    })
    window.addEventListener('focus', reload)
    return () => {
      asked.current += 1
      stop()
      window.removeEventListener('focus', reload)
    }
  }, [reload])
  return { ...content, error, reload }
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
