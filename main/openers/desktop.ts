import type { OpenResult, Resource } from '#shared/records/workspace.ts'

/** Opens a resource, already bound for this device, through the operating system. Never fails: see `OpenResult`. */
export interface ResourceOpener {
  open(resource: Resource): Promise<OpenResult>
}

/** Hides the other applications when work starts. */
export interface Shade {
  hideOthers(): Promise<void>
}

/** Folds the windows of the browser profiles that none of the given resources names. */
export interface BrowserAgent {
  foldOthers(resources: readonly Resource[]): Promise<void>
}
