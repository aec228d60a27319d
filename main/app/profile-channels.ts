import { type BrowserWindow, shell } from 'electron'
import { chromeProfileOf } from '#main/browser/profiles.ts'
import { DraftStore } from '#main/database/drafts.ts'
import { readFloatingTarget } from '#main/floating/read-target.ts'
import type { ProfileGate } from '#main/ipc/profile-gate.ts'
import { runOpen } from '#main/openers/opener.ts'
import { resourcePickers } from '#main/openers/pickers.ts'
import type { Services } from '#main/profile/services.ts'
import type { AppWindows } from '#main/windows/app-windows.ts'
import { openable, type ResourceView } from '#shared/records/workspace.ts'
import { profileChannels } from './served.ts'

export interface ProfileChannelContext {
  services: Services
  windows: AppWindows
  gate: ProfileGate
  refreshSessionDisplay(): Promise<void>
}

/** All requests that the open profile handles. */
export function servedByProfile({ services, windows, gate, refreshSessionDisplay }: ProfileChannelContext) {
  const getWindow = (): BrowserWindow | null => windows.main

  async function identifyProfile(resource: ResourceView): Promise<void> {
    const profile = chromeProfileOf(resource)
    if (!profile || services.browser.isConnected(profile)) return
    await gate.trackForeground(services.browser.claimProfile(profile, () => runOpen(openable(resource))))
  }

  return profileChannels({
    ...services,
    drafts: new DraftStore(services.db),
    floating: windows.floating,
    pickers: resourcePickers(getWindow),
    identifyProfile,
    refreshSessionDisplay,
    getCapture: () => windows.capture,
    isMainWindow: page => getWindow()?.webContents === page,
    readFloatingTarget: target => readFloatingTarget(target, services),
    assertOpen: () => gate.assertOpen(),
    openUrl: url => shell.openExternal(url),
  })
}
