import { calls, runs } from '#main/ipc/channel.ts'
import type { BrowserBridge } from './bridge.ts'
import { readProfiles } from './profiles.ts'

export const browserChannels = ({ browser }: { browser: BrowserBridge }) => ({
  browser: {
    status: calls(browser, 'status'),
    profiles: runs((bundleId: string) => readProfiles(bundleId)),
  },
})
