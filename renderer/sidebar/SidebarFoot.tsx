import { t } from '#shared/language/translate.ts'
import { stripIpcError } from '../ui/ipc-error.ts'
import type { WorkspaceListProps } from './WorkspaceList.tsx'

type SidebarFootProps = Pick<
  WorkspaceListProps,
  'calendar' | 'unsyncedCount' | 'sync' | 'onRetrySync' | 'onConnectCalendar' | 'onOpenConflicts'
> & { moveError: string }

/** Notices at the bottom of the sidebar: about the calendar, sync, and errors. */
export function SidebarFoot({
  moveError,
  calendar,
  unsyncedCount,
  sync,
  onRetrySync,
  onConnectCalendar,
  onOpenConflicts,
}: SidebarFootProps) {
  const { status, connecting, error } = calendar
  return (
    <div className="foot side-facts">
      {moveError && (
        <p className="late" role="alert">
          {moveError}
        </p>
      )}
      {(connecting || status?.state === 'not-connected') && (
        <button type="button" className="side-row is-quiet" onClick={onConnectCalendar}>
          {connecting ? t('workspaceList.connectingCancel') : t('common.connectGoogleCalendar')}
        </button>
      )}
      {error && (
        <p className="late" title={stripIpcError(error)}>
          {t('workspaceList.connectionFailedTryAgain')}
        </p>
      )}
      {unsyncedCount > 0 && (
        <button
          type="button"
          className="side-row is-quiet"
          title={t('workspaceList.clickToRetry')}
          onClick={onRetrySync}
        >
          {t('workspaceList.calendarPending', { unsyncedCount })}
        </button>
      )}
      {sync?.configured && sync.lastError && (
        <p className="late" title={stripIpcError(sync.lastError)}>
          {t('common.syncFailed')}
        </p>
      )}
      {sync?.configured && !sync.connected && sync.pendingUploads > 0 && (
        <p title={t('workspaceList.willUploadWhenConnected')}>
          {t('workspaceList.uploadsPending', { pendingUploads: sync.pendingUploads })}
        </p>
      )}
      {sync && sync.openConflicts > 0 && (
        <button
          type="button"
          className="side-row is-quiet"
          title={t('workspaceList.reviewConflictingEditsFromOtherDevices')}
          onClick={onOpenConflicts}
        >
          {t('workspaceList.reviewConflicts', { openConflicts: sync.openConflicts })}
        </button>
      )}
    </div>
  )
}
