import { useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { useNavigation, useVisitScroll } from '../navigation/navigation.ts'
import { byPart, type PartPlace } from '../navigation/scroll-by-part.ts'
import { ConfirmButton } from '../ui/ConfirmButton.tsx'
import { focusHeading, isFocusLost } from '../ui/focus.ts'
import { Notice } from '../ui/Notice.tsx'
import { followChanges } from '../ui/reading.ts'
import { useKeptFocus } from '../ui/use-kept-focus.ts'
import { useLatest } from '../ui/use-latest.ts'
import { useNear } from '../ui/use-near.ts'
import type { TrashRow } from './read-trash.ts'
import { TrashEntry } from './TrashEntry.tsx'
import { TrashModel } from './trash-model.ts'
import { VeskChooser } from './VeskChooser.tsx'
import './trash.css'

export interface TrashViewProps {
  workspaces: WorkspaceView[]
  /** Called with everything in the trash after each read. */
  onRead: (rows: TrashRow[]) => void
}

/** A long list is rendered in pages of this many rows, as the user scrolls. */
const PAGE = 30

const byEntry = byPart('data-entry')

/** What was deleted in the last thirty days: sessions, tasks, notes and pictures. */
export function TrashView({ workspaces, onRead }: TrashViewProps) {
  const latest = useLatest(onRead)
  const [trash] = useState(() => new TrashModel(orvanel, rows => latest.current(rows)))
  const { rows, now, readError, actionError, notice, writing, busy } = useSyncExternalStore(
    trash.subscribe,
    trash.get,
  )
  const error = actionError || readError
  useEffect(() => {
    trash.load()
    return followChanges({ tables: ['sessions', 'items', 'images', 'workspaces'] }, trash.load)
  }, [trash])
  useKeptFocus(busy)
  const isEmpty = rows?.length === 0
  useEffect(() => {
    if (isEmpty && isFocusLost()) focusHeading()
  }, [isEmpty])

  const root = useRef<HTMLDivElement>(null)
  useVisitScroll(root, 'trash', rows !== null, byEntry)
  const place = useNavigation()?.visit.memory.get('scroll:trash') as PartPlace | undefined
  const [reached, setReached] = useState(PAGE)
  // The visit's place must be rendered at once. What was shown stays, even if that row goes.
  const shown = Math.max(reached, (rows?.findIndex(({ key }) => key === place?.part) ?? 0) + PAGE)
  if (shown > reached) setReached(shown)
  /** The key of the picture row whose vesk chooser is open. */
  const [choosing, setChoosing] = useState<string | null>(null)
  const veskNames = new Map<string | null, string>(workspaces.map(({ id, name }) => [id, name]))

  function entry(row: TrashRow) {
    const veskName = veskNames.get(row.record.workspaceId)
    const needsVesk = row.kind === 'image' && veskName === undefined
    const restoreInto = async (workspaceId: string) => {
      if (await trash.restore(row, workspaceId)) setChoosing(null)
    }
    return (
      <TrashEntry
        key={row.key}
        row={row}
        veskName={veskName}
        now={now}
        chooser={choosing === row.key && <VeskChooser workspaces={workspaces} onRestore={restoreInto} />}
        onChoose={needsVesk ? () => setChoosing(row.key) : undefined}
        onRestore={() => trash.restore(row)}
        onPurge={() => trash.purge([row])}
      />
    )
  }

  return (
    <div className="trash" ref={root}>
      <div className="trash-top">
        <header className="head">
          <h1 className="grow">{t('trashView.title')}</h1>
          {!!rows?.length && (
            <ConfirmButton
              className="btn late"
              label={t('trashView.emptyTrash')}
              armedLabel={t('trashView.confirmEmpty')}
              disabled={busy}
              onConfirm={() => trash.purge(rows)}
            />
          )}
        </header>
        {error && <Notice wrong>{error}</Notice>}
        {notice && <Notice>{notice}</Notice>}
      </div>
      <p className="sum">{t('trashView.hint')}</p>
      {rows?.some(({ kind }) => kind === 'image') && <p className="sum">{t('images.purgeNotice')}</p>}
      <fieldset disabled={writing}>
        {!rows && !error && <p className="empty is-loading">{t('trashView.loading')}</p>}
        {isEmpty && <p className="empty">{t('trashView.empty')}</p>}
        {!!rows?.length && <ul className="bin">{rows.slice(0, shown).map(entry)}</ul>}
      </fieldset>
      {rows && rows.length > shown && <ListEnd key={shown} onNear={() => setReached(shown + PAGE)} />}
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
