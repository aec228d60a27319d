import { useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { useRead } from '../ui/use-read.ts'
import { useWrite } from '../ui/use-write.ts'
import { readTrash, type TrashRow } from './read-trash.ts'

/** The trash as last read, and what can be done with it, one action at a time. */
export function useTrash() {
  // A purged picture keeps its row on this device until the deletion comes back from the server.
  const [purged] = useState(() => new Set<string>())
  const [notice, setNotice] = useState('')
  const action = useWrite()
  const trash = useRead(
    async () => {
      const rows = await readTrash(orvanel)
      return {
        rows: rows.filter(({ kind, record }) => kind !== 'image' || !purged.has(record.id)),
        now: Date.now(),
      }
    },
    [],
    { tables: ['sessions', 'items', 'images'] },
  )

  /** True when it has succeeded. The list is read again either way: emptying may have failed halfway. */
  const run = (work: () => Promise<unknown>) =>
    action.write(() => {
      setNotice('')
      return work().finally(trash.reload)
    })

  async function purgeRow({ kind, record, binned }: TrashRow): Promise<void> {
    if (kind === 'session') return orvanel.sessions.purge(record.id)
    if (kind === 'item') return orvanel.items.purge(record.id)
    const result = await orvanel.images.purge([{ id: record.id, seenDeletedAt: binned }])
    for (const id of result.purged) purged.add(id)
    if (result.skipped.length > 0) setNotice(t('images.purgeSkipped'))
    else if (result.pending.length > 0) setNotice(t('images.pendingPurge'))
  }

  return {
    rows: trash.value?.rows ?? null,
    /** When the rows were read; the countdowns move only then. */
    now: trash.value?.now ?? 0,
    error: action.error || trash.error,
    notice,
    busy: action.busy,
    /** A picture goes back to its own vesk unless another is given. */
    restore: (row: TrashRow, workspaceId?: string) => run(() => restoreRow(row, workspaceId)),
    purge: (rows: TrashRow[]) =>
      run(async () => {
        for (const row of rows) await purgeRow(row)
      }),
  }
}

function restoreRow({ kind, record, binned }: TrashRow, workspaceId?: string): Promise<unknown> {
  if (kind === 'session') return orvanel.sessions.restore(record.id)
  if (kind === 'item') return orvanel.items.restore(record.id, binned)
  return orvanel.images.restore(record.id, binned, workspaceId ?? record.workspaceId)
}
