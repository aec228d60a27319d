import type { SyncStatus } from '#shared/records/device-sync.ts'
import type { TableName } from '#shared/records/tables.ts'
import { DATA_THROTTLE_MS, type SyncEngine } from './engine.ts'

interface SyncEvents {
  'data:changed': { tables: TableName[] }
  'sync:changed': SyncStatus
}

type Send = <Name extends keyof SyncEvents>(event: Name, detail: SyncEvents[Name]) => void

/** Tells the windows what syncing changed, and the status at most once in `throttleMs`; call the result to stop. */
export function wireSyncEvents(
  engine: Pick<SyncEngine, 'watch' | 'status'>,
  send: Send,
  throttleMs = DATA_THROTTLE_MS,
): () => void {
  let pending: NodeJS.Timeout | null = null
  const pushStatus = () => {
    pending ??= setTimeout(async () => {
      pending = null
      try {
        send('sync:changed', await engine.status())
      } catch {
        // The database or the window is closing.
      }
    }, throttleMs)
  }
  const stop = engine.watch({
    data(tables) {
      send('data:changed', { tables })
      if (tables.includes('conflicts')) pushStatus()
    },
    status: pushStatus,
  })
  return () => {
    if (pending) clearTimeout(pending)
    stop()
  }
}
