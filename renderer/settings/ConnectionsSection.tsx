import type { RefObject } from 'react'
import { t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import { AccountControl } from '../account/AccountControl.tsx'
import { LocalDrafts } from '../drafts/LocalDrafts.tsx'
import type { CalendarUi } from '../navigation/requests.ts'
import { Icon } from '../ui/Icon.tsx'
import { stripIpcError } from '../ui/ipc-error.ts'
import { Notice } from '../ui/Notice.tsx'
import { useRefocus } from '../ui/use-refocus.ts'

interface ConnectionsSectionProps {
  /** True while this section is visible and the account isn't being changed. */
  active: boolean
  account: AccountStatus
  sync: SyncStatus | null
  calendar: CalendarUi
  calendarPart: RefObject<HTMLElement | null>
  /** Resolves once the attempt to connect is over, successful or not. */
  onConnect: () => Promise<void>
  onCancel: () => void
}

/** The account, its unsaved drafts on this device, and Google Calendar. */
export const ConnectionsSection = ({ active, account, sync, ...calendar }: ConnectionsSectionProps) => (
  <>
    <section className="set-part">
      <h2>{t('common.orvanelAccount')}</h2>
      <AccountControl status={account} sync={sync} active={active} />
      <LocalDrafts active={active} />
    </section>
    <GoogleCalendar {...calendar} busy={account.phase !== 'idle'} />
  </>
)

interface GoogleCalendarProps extends Omit<ConnectionsSectionProps, 'active' | 'account' | 'sync'> {
  busy: boolean
}

function GoogleCalendar({ calendar, calendarPart, busy, onConnect, onCancel }: GoogleCalendarProps) {
  const { status, connecting, cancelling, error } = calendar
  const { state, mode, canMigrate = false, migrationUnavailableReason: obstacle } = status ?? {}
  const refocus = useRefocus()
  async function connect() {
    await onConnect()
    refocus(() => calendarPart.current?.querySelector('button') ?? calendarPart.current?.querySelector('h2'))
  }
  return (
    <section ref={calendarPart} className="set-part">
      <h2 tabIndex={-1}>
        Google Calendar
        {state === 'connected' && (
          <span className="connected">
            <Icon name="check" className="s16" />
            {t('common.connected')}
          </span>
        )}
      </h2>
      <p>{t('settingsPanel.completedWorkAndPlansAreSavedToDedicatedCalendars')}</p>
      <p>{t('settingsPanel.connectGoogleCalendarSeparatelyFromOrvanelSignIn')}</p>
      {mode === 'server' && <p>{t('settingsPanel.onceConnectedTheServerSavesWorkRecordedOnYour')}</p>}
      {canMigrate && <p>{t('settingsPanel.quitOrvanelOnYourOtherDevicesBeforeConnectingExisting')}</p>}
      {canMigrate && state === 'not-connected' && <p>{t('settingsPanel.googleAsksTwice')}</p>}
      {obstacle && <p>{stripIpcError(obstacle)}</p>}
      {connecting ? (
        <button type="button" className="btn" disabled={cancelling} onClick={onCancel}>
          {cancelling ? t('common.cancelling') : t('common.cancelConnection')}
        </button>
      ) : (
        (state !== 'connected' || canMigrate) && (
          <button
            type="button"
            className="btn"
            disabled={busy || obstacle !== undefined || (state !== 'not-connected' && !canMigrate)}
            onClick={connect}
          >
            {canMigrate ? t('settingsPanel.connectCalendarForAllDevices') : t('common.connectGoogleCalendar')}
          </button>
        )
      )}
      {connecting && <Notice>{t('settingsPanel.finishConnectingInYourBrowserIfYouClosedIt')}</Notice>}
      {state === 'no-credentials' && (
        <p className="empty">{t('settingsPanel.calendarConnectionIsNotConfiguredInThisBuild')}</p>
      )}
      {error && <Notice wrong>{stripIpcError(error)}</Notice>}
    </section>
  )
}
