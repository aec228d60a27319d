import { app, powerMonitor } from 'electron'
import type { AccountManager } from '#main/account/account-manager.ts'
import type { ProfileGate } from '#main/ipc/profile-gate.ts'
import type { Services } from '#main/profile/services.ts'
import type { AppWindows } from '#main/windows/app-windows.ts'
import { isClosed } from './account-news.ts'
import { startHeartbeat, sweepOnce } from './heartbeat.ts'
import { wireDeviceSync } from './sync-wiring.ts'

export interface ProfileWorkDeps {
  services: Services
  account: AccountManager
  gate: ProfileGate
  windows: AppWindows
}

/** Starts the background work of an open profile, which runs until the app quits. */
export function startProfileWork({ services, account, gate, windows }: ProfileWorkDeps): void {
  const { activity, images, deviceSync } = services
  activity.block('lock', powerMonitor.getSystemIdleState(300) === 'locked')
  activity.start()
  powerMonitor.on('lock-screen', () => activity.block('lock', true))
  powerMonitor.on('unlock-screen', () => activity.block('lock', false))
  powerMonitor.on('suspend', () => activity.block('sleep', true))
  powerMonitor.on('resume', () => activity.block('sleep', false))

  const stopSync = wireDeviceSync({
    services,
    account,
    broadcast: (channel, payload) => windows.broadcast(channel, payload),
  })
  sweepOnce(services)
  const heartbeat = startHeartbeat(services, gate, () => !isClosed(account.status()))

  // Stopped only when the app really quits: a window can refuse a quit.
  app.once('will-quit', () => {
    clearInterval(heartbeat)
    stopSync()
    activity.stop()
    images.stop()
    deviceSync.disconnect()
  })
}
