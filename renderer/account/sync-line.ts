import { dateKey } from '#shared/dates/date-key.ts'
import { t } from '#shared/language/translate.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import { timeHM, when } from '../view/days.ts'

/** The sync status as one line of text. */
export function syncLine(sync: SyncStatus | null, now = new Date()): string {
  if (!sync?.configured) return t('accountControl.thisAccountSDataIsStoredOnlyOnThis')
  const { connected, lastError, lastSyncedAt, pendingUploads } = sync
  if (lastError) return t('common.syncFailed')
  if (!connected) {
    return pendingUploads > 0
      ? t('accountControl.offlinePendingUploads', { count: pendingUploads, pendingUploads })
      : t('accountControl.connectingToSync')
  }
  if (!lastSyncedAt) return t('accountControl.syncConnected')
  const isToday = dateKey(new Date(lastSyncedAt)) === dateKey(now)
  return t('accountControl.syncedLast', { when: isToday ? timeHM(lastSyncedAt) : when(lastSyncedAt) })
}
