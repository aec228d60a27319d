/** A vesk: the workspace for one kind of work, with the apps, files and pages that it opens. */
export interface Workspace {
  id: string
  name: string
  sortOrder: number
  groupId?: string
  /** The vesk's own names for to-do and done; null for the usual ones. */
  todoLabel: string | null
  doneLabel: string | null
  /** JSON list of the task fields that this vesk hides. */
  hiddenFields: string | null
  resources: Resource[]
  createdAt: string
  updatedAt: string
}

export type ResourceKind = 'app' | 'file' | 'url'

export type ResourceOs = 'macos' | 'windows' | 'android' | 'ios'

export interface Resource {
  id: string
  workspaceId: string
  kind: ResourceKind
  target: string
  label: string
  sortOrder: number
  /** On the vesk's wall: opens with a session. Otherwise it is on the shelf, and opens with a click. */
  openOnStart: boolean
  originOs: ResourceOs
  originDeviceId: string
  args?: string
  /** Used in place of the resource's own address and arguments on this device; never leave it. */
  localTarget?: string
  localArgs?: string
}

/** A resource as a window sees it, with whether it can open on this device right now. */
export interface ResourceView extends Resource {
  boundHere: boolean
}

export interface WorkspaceView extends Omit<Workspace, 'resources'> {
  resources: ResourceView[]
}

export interface OpenResult {
  resourceId: string
  ok: boolean
  /** Why it did not open. */
  error?: string
}

/** The device on which a service runs. */
export interface Here {
  deviceId: string
  os: 'macos' | 'windows'
  /** The last answer of the disk. */
  hasPath(path: string): boolean
  /** Asks the disk first. */
  findPath(path: string): Promise<boolean>
}

/** Whether the resource can be opened, as far as is known without waiting for the disk. */
export const usableHere = (resource: Resource, here: Here): boolean =>
  usableAnyway(resource, here) ?? here.hasPath(resource.target)

/** The same for opening it now: its file may have come a moment ago. */
export const findHere = async (resource: Resource, here: Here): Promise<boolean> =>
  usableAnyway(resource, here) ?? here.findPath(resource.target)

/** Null when it depends on whether the path of another device exists here. */
function usableAnyway(resource: Resource, here: Here): boolean | null {
  if (resource.kind === 'url' || resource.localTarget) return true
  if (resource.originOs !== here.os) return false
  if (resource.originDeviceId === here.deviceId) return true
  // macOS finds an app by its identifier wherever it is installed.
  if (resource.kind === 'app' && here.os === 'macos') return true
  return null
}

/** The address and launch arguments that count on this device; a binding replaces both. */
export function targetHere(resource: Resource): { target: string; args?: string } {
  const { target, args, localTarget, localArgs } = resource
  return localTarget ? pair(localTarget, localArgs) : pair(target, args)
}

export function openable(resource: Resource): Resource {
  const { target: _target, args: _args, ...rest } = resource
  return { ...rest, ...targetHere(resource) }
}

export function bare(resource: ResourceView | Resource): Resource {
  const { boundHere: _boundHere, ...stored } = resource as ResourceView
  return stored
}

const pair = (target: string, args?: string) => (args === undefined ? { target } : { target, args })
