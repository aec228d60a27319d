import { t } from '#shared/language/translate.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import { Notice } from '../ui/Notice.tsx'
import { useWrite } from '../ui/use-write.ts'

interface UpdatesSectionProps {
  /** Null until it is known. */
  update: UpdateState | null
  /** True while the account is being changed. */
  busy: boolean
}

/** The running version, and the progress of an update. */
export function UpdatesSection({ update, busy }: UpdatesSectionProps) {
  const request = useWrite()
  const ready = update?.status === 'ready'
  return (
    <section className="set-part">
      <h2>
        {t('common.orvanel')} {update?.version}
      </h2>
      <p role="status">{statusLine(update)}</p>
      {update?.status === 'downloading' && (
        <progress aria-label={t('settingsPanel.updateDownload')} max={100} value={update.percent ?? 0} />
      )}
      {update && update.status !== 'disabled' && (
        <>
          <p className="sum">
            {t('settingsPanel.updatesDownloadAutomaticallyYourActiveSessionContinuesAfterRestarting')}
          </p>
          <button
            type="button"
            className={ready ? 'btn main' : 'btn'}
            disabled={
              busy || request.busy || ['checking', 'downloading', 'installing'].includes(update.status)
            }
            onClick={() => request.write(ready ? orvanel.updates.install : orvanel.updates.check)}
          >
            {ready ? t('common.restartAndUpdate') : t('settingsPanel.checkForUpdates')}
          </button>
        </>
      )}
      {request.error && <Notice wrong>{request.error}</Notice>}
    </section>
  )
}

function statusLine(update: UpdateState | null): string {
  switch (update?.status) {
    case undefined:
      return t('settingsPanel.checkingTheAppVersion')
    case 'disabled':
      return t('settingsPanel.automaticUpdatesAreNotAvailableInThisBuild')
    case 'checking':
      return t('settingsPanel.checkingForUpdates')
    case 'downloading':
      return t('settingsPanel.downloadingUpdate', { percent: update?.percent ?? 0 })
    case 'ready':
      return t('settingsPanel.orvanelIsReady', { nextVersion: update?.nextVersion ?? '' })
    case 'installing':
      return t('settingsPanel.installingTheUpdate')
    case 'current':
      return t('settingsPanel.youReUpToDate')
    case 'error':
      return t('settingsPanel.couldNotCompleteTheUpdateTryAgainShortly')
    case 'idle':
      return t('settingsPanel.orvanelChecksForUpdatesAutomatically')
  }
}
