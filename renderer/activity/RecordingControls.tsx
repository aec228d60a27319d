import { type MessageKey, t } from '#shared/language/translate.ts'
import type { ActivityStatus } from '#shared/records/activity.ts'
import { stripIpcError } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { Tick } from '../ui/Tick.tsx'
import type { Activity } from './use-activity.ts'

const labels = {
  off: 'activityPanel.off',
  paused: 'activityPanel.paused',
  waiting: 'activityPanel.waitingForASession',
  recovering: 'activityPanel.waitingForSessionRecovery',
  collecting: 'activityPanel.collecting',
  locked: 'activityPanel.lockedOrAsleep',
  unavailable: 'activityPanel.collectionUnavailable',
} as const satisfies Record<ActivityStatus, MessageKey>

/** What is recorded, the recorder's status, and the switches for it. */
export function RecordingControls({ activity }: { activity: Activity }) {
  const { state, busy, configure, run, setNotice } = activity

  const checkAccess = () =>
    run(async () => {
      const allowed = await orvanel.activity.permission()
      setNotice(
        allowed
          ? t('activityPanel.accessibilityPermissionIsEnabled')
          : t('activityPanel.allowOrvanelInSystemSettingsPrivacySecurityAccessibility'),
      )
    })

  return (
    <section className="activity-recording">
      <header>
        <h2>{t('activityPanel.activityHistory')}</h2>
        <span className="sum" role="status">
          {t(state ? labels[state.status] : 'activityPanel.checking')}
        </span>
      </header>
      <p className="sum">{t('activityPanel.duringSessionsThisDeviceStoresTheForegroundAppWindow')}</p>
      <p className="sum">
        {t('activityPanel.automaticallyDeletedAfterDaysPrivateBrowsingAndExcludedSources', {
          retentionDays: state?.retentionDays ?? 30,
        })}
      </p>
      <div className="activity-controls">
        <Tick
          label={t('activityPanel.recordActivityDuringSessions')}
          checked={state?.settings.enabled ?? false}
          disabled={!state || busy}
          onChange={enabled => configure({ enabled, paused: false })}
        />
        {state?.settings.enabled && (
          <button
            type="button"
            className="btn"
            disabled={busy}
            onClick={() => configure({ paused: !state.settings.paused })}
          >
            {state.settings.paused ? t('activityPanel.resumeCollection') : t('activityPanel.pauseCollection')}
          </button>
        )}
        {orvanel.platform === 'macos' && (
          <button type="button" className="btn" disabled={busy} onClick={checkAccess}>
            {t('activityPanel.checkWindowAndDocumentAccess')}
          </button>
        )}
      </div>
      {state?.reason && <Notice>{stripIpcError(state.reason)}</Notice>}
    </section>
  )
}
