import { powerMonitor } from 'electron'
import type { AccountManager } from '#main/account/account-manager.ts'
import type { Services } from '#main/profile/services.ts'
import { wireSyncEvents } from '#main/sync/events.ts'
import { logFailure } from '#shared/log.ts'

export interface SyncWiringDeps {
  services: Services
  account: AccountManager
  broadcast(channel: string, payload: unknown): void
}

/** Tells the windows about changes in the database, made on any device. Answers a function that stops it. */
export function wireDeviceSync({ services, account, broadcast }: SyncWiringDeps): () => void {
  const { deviceSync, veskCards, taskStates, images, trash, conflicts } = services
  let wasConnected = false
  let lastError: string | null = null
  let statesRecorded = false

  /**
   * Boards and task states can be used once their first download is complete, which has to be stored as soon
   * as it is.
   */
  function recordSnapshots() {
    veskCards.recordSnapshot().catch(logFailure('card snapshot'))
    if (statesRecorded) return
    taskStates.list().then(
      () => {
        if (statesRecorded) return
        statesRecorded = true
        broadcast('data:changed', { tables: ['task_states'] })
      },
      () => {},
    )
  }

  const acknowledgeDerived = () => {
    conflicts.acknowledgeDerived().catch(logFailure('acknowledging conflicts that say nothing'))
  }

  const checkClosed = () => {
    account.checkClosed().catch(logFailure('checking the account'))
  }

  const stopEvents = wireSyncEvents(deviceSync, (event, detail) => {
    if ('connected' in detail) {
      const connecting = detail.connected && !wasConnected
      if (connecting) images.flushPurges().catch(logFailure('purging pictures'))
      // When the account is deleted on another device, this one stays connected, but its uploads are refused. They may
      // have failed before for another reason, such as a lost network.
      if (connecting || (detail.lastError !== null && detail.lastError !== lastError)) checkClosed()
      wasConnected = detail.connected
      lastError = detail.lastError
    } else {
      // A deleted account's vesks disappear here.
      if (detail.tables.includes('workspaces')) checkClosed()
      if (detail.tables.includes('conflicts')) acknowledgeDerived()
    }
    broadcast(event, detail)
  })
  const stopTrashed = deviceSync.onTrashed(() => {
    trash.noticeLate().catch(logFailure('noticing what came late into the trash'))
  })
  /** At the start, the trash had to wait for restores from other devices, and a short launch has no second sweep. */
  const stopCatchingUp = deviceSync.onStatus(() => {
    if (!deviceSync.caughtUp()) return
    stopCatchingUp()
    trash.purgeExpired().catch(logFailure('emptying the trash'))
  })
  acknowledgeDerived()
  recordSnapshots()
  const stopSnapshots = deviceSync.onStatus(recordSnapshots)
  powerMonitor.on('resume', () => {
    deviceSync.reconnect()
    checkClosed()
  })
  return () => {
    stopEvents()
    stopTrashed()
    stopCatchingUp()
    stopSnapshots()
  }
}
