import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { ConfirmButton } from '../ui/ConfirmButton.tsx'
import { Notice } from '../ui/Notice.tsx'
import { useNear } from '../ui/use-near.ts'
import type { TrashRow } from './read-trash.ts'
import { TrashEntry } from './TrashEntry.tsx'
import { useTrash } from './use-trash.ts'
import { VeskChooser } from './VeskChooser.tsx'
import './trash.css'

export interface TrashViewProps {
  workspaces: WorkspaceView[]
}

/** A long trash is rendered in pages of this many rows, as the user scrolls. */
const PAGE = 30

/** What was deleted in the last thirty days: sessions, tasks, notes and pictures. */
export function TrashView({ workspaces }: TrashViewProps) {
  const { rows, now, error, notice, busy, restore, purge } = useTrash()
  const [shown, setShown] = useState(PAGE)
  /** The key of the picture row whose vesk chooser is open. */
  const [choosing, setChoosing] = useState<string | null>(null)
  const veskNames = new Map<string | null, string>(workspaces.map(({ id, name }) => [id, name]))

  function entry(row: TrashRow) {
    const veskName = veskNames.get(row.record.workspaceId)
    const needsVesk = row.kind === 'image' && veskName === undefined
    const restoreInto = async (workspaceId: string) => {
      if (await restore(row, workspaceId)) setChoosing(null)
    }
    return (
      <TrashEntry
        key={row.key}
        row={row}
        veskName={veskName}
        now={now}
        chooser={choosing === row.key && <VeskChooser workspaces={workspaces} onRestore={restoreInto} />}
        onRestore={() => (needsVesk ? setChoosing(row.key) : restore(row))}
        onPurge={() => purge([row])}
      />
    )
  }

  return (
    <div className="trash">
      <div className="trash-top">
        <header className="head">
          <h1 className="grow">{t('trashView.title')}</h1>
          {!!rows?.length && (
            <ConfirmButton
              className="btn late"
              label={t('trashView.emptyTrash')}
              armedLabel={t('trashView.confirmEmpty')}
              disabled={busy}
              onConfirm={() => purge(rows)}
            />
          )}
        </header>
        {error && <Notice wrong>{error}</Notice>}
        {notice && <Notice>{notice}</Notice>}
      </div>
      <p className="sum">{t('trashView.hint')}</p>
      {rows?.some(({ kind }) => kind === 'image') && <p className="sum">{t('images.purgeNotice')}</p>}
      <fieldset disabled={busy}>
        {!rows && !error && <p className="empty">{t('trashView.loading')}</p>}
        {rows?.length === 0 && <p className="empty">{t('trashView.empty')}</p>}
        {!!rows?.length && <ul className="bin">{rows.slice(0, shown).map(entry)}</ul>}
      </fieldset>
      {rows && rows.length > shown && <ListEnd key={shown} onNear={() => setShown(shown + PAGE)} />}
    </div>
  )
}

function ListEnd({ onNear }: { onNear: () => void }) {
  const end = useRef<HTMLDivElement>(null)
  const near = useNear(end)
  const tell = useEffectEvent(onNear)
  useEffect(() => {
    if (near) tell()
  }, [near])
  return <div ref={end} />
}
