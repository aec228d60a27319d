import type { Resource } from '#shared/records/workspace.ts'
import { currentOs } from './current-os.ts'
import type { BrowserWindows, Shade } from './desktop.ts'
import { MacResourceOpener, MacShade } from './mac.ts'
import type { SystemOpener } from './system-opener.ts'
import { WindowsResourceOpener } from './windows.ts'

export const createResourceOpener = (browser: BrowserWindows | null = null): SystemOpener =>
  currentOs() === 'macos' ? new MacResourceOpener(browser) : new WindowsResourceOpener(browser)

export const createShade = (): Shade =>
  currentOs() === 'macos' ? new MacShade() : { hideOthers: async () => {} }

/** Opens a resource without looking for open browser windows. */
export const runOpen = (resource: Resource): Promise<void> => createResourceOpener().run(resource)
