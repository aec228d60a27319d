import { useId, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { ImageUsage } from '#shared/records/image-store.ts'
import { formatImageBytes } from '../images/image-bytes.ts'
import { Fold } from '../ui/Fold.tsx'
import { useImageUsage } from './use-image-usage.ts'

interface AccountDataProps {
  status: AccountStatus
  lastSyncedAt?: string | null | undefined
  active: boolean
  onExport: () => void
  onDelete: () => void
}

/** The account's storage usage, the export of its data, and its deletion. */
export function AccountData({ status, lastSyncedAt, active, onExport, onDelete }: AccountDataProps) {
  const usage = useImageUsage(status, lastSyncedAt, active)
  return (
    <div className="account-data">
      {/* Always rendered, or the buttons below would move once the server has answered. */}
      <p className="account-usage">{usage && usageLine(usage)}</p>
      <p className="sum">{t('images.exportWarning')}</p>
      <button type="button" className="btn" onClick={onExport}>
        {t('accountControl.exportData')}
      </button>
      {status.deletionEnabled && (
        <Fold label={t('accountControl.deleteAccount')}>
          <Deletion onDelete={onDelete} />
        </Fold>
      )}
    </div>
  )
}

function usageLine({ used, quota, reserved }: ImageUsage): string {
  const line = t('images.storage', { used: formatImageBytes(used), quota: formatImageBytes(quota) })
  return reserved > 0 ? `${line} · ${t('images.reserved', { reserved: formatImageBytes(reserved) })}` : line
}

function Deletion({ onDelete }: { onDelete: () => void }) {
  const [phrase, setPhrase] = useState('')
  const id = useId()
  const wanted = t('accountControl.deleteAccount')
  return (
    <div className="account-fold">
      <p>{t('accountControl.permanentlyDeleteYourVesksTasksNotesAndRecordsFrom')}</p>
      <p>{t('accountControl.offlineDataOnOtherDevicesCannotBeErasedRemotely')}</p>
      <p>{t('images.purgeNotice')}</p>
      <div className="account-confirm">
        <span className="label">
          <label htmlFor={id}>{t('accountControl.confirmationPhrase')}</label>
          {/* The placeholder disappears with the first letter. */}
          {phrase && `: ${wanted}`}
        </span>
        <input
          id={id}
          className="field"
          autoComplete="off"
          placeholder={wanted}
          value={phrase}
          onChange={change => setPhrase(change.target.value)}
        />
        <button type="button" className="btn l late" disabled={phrase !== wanted} onClick={onDelete}>
          {t('accountControl.permanentlyDeleteAccount')}
        </button>
      </div>
      <p className="sum">{t('accountControl.toDeleteYourAccountYouMustHaveSignedIn')}</p>
    </div>
  )
}
