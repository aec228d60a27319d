import { errorMessage } from '#shared/error-message.ts'
import type { Resource } from '#shared/records/workspace.ts'
import { currentOs } from './current-os.ts'
import type { ResourceOpener, Shade } from './desktop.ts'
import { macOpener, macShade } from './mac.ts'
import { windowsOpener } from './windows.ts'

/** How one operating system opens things. */
export interface SystemOpener {
  /** Refuses what can't or mustn't be opened here. */
  check(resource: Resource): void
  launch(resource: Resource): Promise<void>
  /** The resource that stands for an application the user picked. */
  selectedApp(path: string): Promise<{ kind: 'app'; target: string; label: string }>
}

export interface BrowserWindows {
  /** Raises the windows of the browser profile that a resource names; false when there is nothing to raise. */
  unfold(resource: Resource): Promise<boolean>
}

export const systemOpener = (): SystemOpener => (currentOs() === 'macos' ? macOpener() : windowsOpener())

/** Opens a resource already bound for this device, raising a browser that is open instead of starting another. */
export function createResourceOpener(
  browser: BrowserWindows | null,
  system = systemOpener(),
): ResourceOpener {
  return {
    async open(resource) {
      try {
        system.check(resource)
        const raised = await browser?.unfold(resource).catch(() => false)
        if (!raised) await system.launch(resource)
        return { resourceId: resource.id, ok: true }
      } catch (error) {
        const message = errorMessage(error)
        return { resourceId: resource.id, ok: false, error: message }
      }
    },
  }
}

export const createShade = (): Shade =>
  currentOs() === 'macos' ? macShade() : { hideOthers: async () => {} }

/** Opens a resource the ordinary way, whatever browser windows are there already. */
export async function runOpen(resource: Resource, system = systemOpener()): Promise<void> {
  system.check(resource)
  await system.launch(resource)
}
