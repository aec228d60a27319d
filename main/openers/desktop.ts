import type { OpenResult, Resource } from '#shared/records/workspace.ts'

/** Opens a resource, already bound for this device, through the operating system. Never fails: see `OpenResult`. */
export interface ResourceOpener {
  open(resource: Resource): Promise<OpenResult>
}

/** Hides the other applications when work starts. */
export interface Shade {
  hideOthers(): Promise<void>
}

/** Minimises the windows of all browser profiles except those that the given resources name. */
export interface BrowserAgent {
  foldOthers(resources: readonly Resource[]): Promise<void>
}

export interface BrowserWindows {
  /** Raises the windows of the browser profile that a resource names; false when there is nothing to raise. */
  unfold(resource: Resource): Promise<boolean>
}

/** An app, file or folder that the user has chosen for a vesk. */
export interface PickedResource {
  kind: 'app' | 'file'
  target: string
  label: string
}
