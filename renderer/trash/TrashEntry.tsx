import { type MouseEvent, type ReactNode, useId, useMemo, useState } from 'react'
import { plainBody } from '#shared/body/plain-text.ts'
import { t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import { CloudImage } from '../images/CloudImage.tsx'
import { useVisitState } from '../navigation/navigation.ts'
import { ConfirmButton } from '../ui/ConfirmButton.tsx'
import { Fold } from '../ui/Fold.tsx'
import { expectNextClick } from '../ui/pointer.ts'
import type { TrashRow } from './read-trash.ts'
import { daysLeft, deletedLabel, remaining, sessionTimes } from './trash-labels.ts'

interface TrashEntryProps {
  row: TrashRow
  /** The name of the row's vesk, if that still exists. */
  veskName: string | undefined
  now: number
  /** The vesk chooser, shown below a picture whose own vesk was deleted. */
  chooser: ReactNode
  /** Opens that chooser, for such a picture. */
  onChoose?: (() => void) | undefined
  /** Both resolve once the list has been read again. */
  onRestore: () => Promise<unknown>
  onPurge: () => Promise<unknown>
}

/** A row of the trash, with its vesk, the remaining days and its buttons. */
export function TrashEntry({ row, veskName, now, chooser, onChoose, onRestore, onPurge }: TrashEntryProps) {
  // The row shows at once that it is gone, and stays in its place for a moment.
  const [removed, setRemoved] = useState(false)
  const id = useId()
  const takeOut = (action: () => Promise<unknown>) => async (click: MouseEvent) => {
    expectNextClick(click)
    setRemoved(true)
    await action()
    setRemoved(false)
  }
  const waiting = row.kind === 'image' && row.record.pendingPurge
  return (
    <li className={removed ? 'is-removed' : undefined} data-entry={row.key}>
      <div className="kind">
        {kindLabel(row)}
        {row.kind === 'image' && <CloudImage image={row.record} />}
      </div>
      <div id={id} className="what">
        <Description row={row} veskName={veskName} />
        {chooser}
      </div>
      <span className={`fact ${daysLeft(row.purgeAt, now) > 0 ? '' : 'late'}`}>
        {waiting ? t('images.pendingPurge') : remaining(row.purgeAt, now)}
      </span>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset's legend would be shown */}
      <div className="do" role="group" aria-labelledby={id}>
        <button type="button" className="btn bare restore" onClick={onChoose ?? takeOut(onRestore)}>
          {t('trashView.restore')}
        </button>
        <ConfirmButton
          className="btn bare late purge"
          label={t('trashView.purge')}
          armedLabel={t('trashView.confirmPurge')}
          onConfirm={takeOut(onPurge)}
        />
      </div>
    </li>
  )
}

function kindLabel({ kind, record }: TrashRow): string {
  if (kind === 'item') return t(record.kind === 'note' ? 'common.note' : 'common.task')
  return t(kind === 'session' ? 'trashView.session' : 'images.title')
}

function Description({ row: { kind, record, binned }, veskName }: Pick<TrashEntryProps, 'row' | 'veskName'>) {
  if (kind === 'session') {
    return (
      <>
        <p className="name">{record.workspaceName}</p>
        <p className="sum">{sessionTimes(record)}</p>
        <p className="log">{record.log || t('resumePanel.noLogWasWritten')}</p>
      </>
    )
  }
  const vesk = veskName ?? t(kind === 'item' ? 'common.noVesk' : 'images.deletedVesk')
  const facts = <p className="sum">{`${vesk} · ${deletedLabel(binned)}`}</p>
  if (kind === 'item') return <ItemRow item={record} facts={facts} />
  return (
    <>
      <p className="name">{record.name}</p>
      {facts}
    </>
  )
}

function ItemRow({ item: { id, title, body, bodyDoc }, facts }: { item: Item; facts: ReactNode }) {
  /** The ids of all entries whose text is shown. */
  const [open, setOpen] = useVisitState<readonly string[]>('trash.open', [])
  const text = useMemo(() => plainBody({ body, bodyDoc: bodyDoc ?? null }).trim(), [body, bodyDoc])
  return (
    <>
      <p className="name">{title.trim() || text.split('\n', 1)[0] || t('common.untitled')}</p>
      {facts}
      {text && (
        <Fold
          className="sum"
          label={t('trashView.read')}
          open={open.includes(id)}
          onToggle={shown => setOpen(open => (shown ? [...open, id] : open.filter(other => other !== id)))}
        >
          <p className="text">{text}</p>
        </Fold>
      )}
    </>
  )
}
