import { errorMessage } from '#shared/error-message.ts'
import type { OpenResult, Resource } from '#shared/records/workspace.ts'
import type { BrowserWindows, PickedResource, ResourceOpener } from './desktop.ts'

/** What the openers of both operating systems share. */
export abstract class SystemOpener implements ResourceOpener {
  private readonly browser: BrowserWindows | null

  constructor(browser: BrowserWindows | null) {
    this.browser = browser
  }

  /** Refuses what can't or mustn't be opened on this device. */
  protected abstract check(resource: Resource): void
  protected abstract launch(resource: Resource): Promise<void>
  /** The resource for an application that the user picked. */
  abstract selectedApp(path: string): Promise<PickedResource>

  /** Raises a browser that is open instead of starting another. */
  async open(resource: Resource): Promise<OpenResult> {
    try {
      this.check(resource)
      const raised = await this.browser?.unfold(resource).catch(() => false)
      if (!raised) await this.launch(resource)
      return { resourceId: resource.id, ok: true }
    } catch (error) {
      const message = errorMessage(error)
      return { resourceId: resource.id, ok: false, error: message }
    }
  }

  /** Opens a resource without looking for open browser windows; fails when opening fails. */
  async run(resource: Resource): Promise<void> {
    this.check(resource)
    await this.launch(resource)
  }
}
