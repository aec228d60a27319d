import { type MouseEvent, useId, useMemo } from 'react'
import { t } from '#shared/language/translate.ts'
import type { ConflictView } from '#shared/records/conflict.ts'
import { canOpen, canRestore, isDeletedItem } from './actions.ts'
import { fieldLabel, kindLabel, timeLabel } from './labels.ts'
import { type CatalogNames, compareFields, type ShownValue } from './values.ts'

interface ConflictEntryProps {
  conflict: ConflictView
  catalog: CatalogNames
  onOpen: () => void
  onRestore: () => void
  onResolve: (click: MouseEvent) => void
}

/** A conflict: its record, both values of each field, and the buttons to resolve it. */
export function ConflictEntry({ conflict, catalog, onOpen, onRestore, onResolve }: ConflictEntryProps) {
  const headingId = useId()
  const fields = useMemo(() => compareFields(conflict, catalog), [conflict, catalog])
  const uploader = conflict.fromThisDevice
    ? t('conflictPane.uploadedByThisDevice')
    : t('conflictPane.uploadedByAnotherDevice')

  return (
    <article className="conflict" aria-labelledby={headingId}>
      <h3 id={headingId} tabIndex={-1}>
        「{conflict.subject}」
      </h3>
      <p className="sum">
        {kindLabel(conflict)} · {timeLabel(conflict.createdAt)} · {uploader}
        {isDeletedItem(conflict) && (
          <span className="late">{t('conflictPane.deletedEditAndDeletionConflict')}</span>
        )}
      </p>
      {fields.length > 0 && (
        <table>
          <thead>
            <tr>
              <td />
              <th scope="col">{t('conflictPane.otherVersion')}</th>
              <th scope="col">{t('common.now')}</th>
            </tr>
          </thead>
          <tbody>
            {fields.map(({ field, other, now }) => (
              <tr key={field}>
                <th scope="row">{fieldLabel(field)}</th>
                <ValueCell {...other} />
                <ValueCell {...now} />
              </tr>
            ))}
          </tbody>
        </table>
      )}
      {conflict.tableName === 'images' && !conflict.theirs && (
        <p className="sum">{t('images.purgedConflict')}</p>
      )}
      <div className="acts">
        {canOpen(conflict) && (
          <button type="button" className="btn" onClick={onOpen}>
            {t('conflictPane.open')}
          </button>
        )}
        {canRestore(conflict) && (
          <button
            type="button"
            className="btn"
            title={t('conflictPane.createANewItemUsingTheValuesFromBefore')}
            onClick={onRestore}
          >
            {t('conflictPane.restore')}
          </button>
        )}
        <button type="button" className="btn" onClick={onResolve}>
          {t('conflictPane.acknowledge')}
        </button>
      </div>
    </article>
  )
}

const ValueCell = ({ text, empty }: ShownValue) => <td className={empty ? 'empty' : undefined}>{text}</td>
