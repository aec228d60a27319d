import { randomUUID } from 'node:crypto'
import type { Clock } from '#main/clock.ts'
import { nextOrder } from '#main/database/next-order.ts'
import type { Transaction } from '#main/database/queryable.ts'
import type { ResourceOpener } from '#main/openers/desktop.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import {
  bare,
  findHere,
  type Here,
  type OpenResult,
  openable,
  type Resource,
  type ResourceKind,
  type ResourceView,
  usableHere,
  type Workspace,
  type WorkspaceView,
} from '#shared/records/workspace.ts'
import type { SqliteWorkspaceRepo } from './workspace-repository.ts'

export const DEFAULT_WORKSPACE_NAMES = ['업무', '학습', '휴식']

/** What deleting a vesk or a group needs from the session records. */
export interface SessionNames {
  /** Runs `deletion` once all sessions of the vesk or group have its last name. */
  remove(owner: { workspaceId: string } | { groupId: string }, deletion: () => Promise<void>): Promise<void>
}

export interface WorkspaceServiceDeps {
  workspaces: SqliteWorkspaceRepo
  clock: Clock
  opener: ResourceOpener
  transaction: Transaction
  here: Here
  sessionNames: SessionNames
}

/** The operations on vesks and on the apps, files and pages that open there. */
export class WorkspaceService {
  private readonly deps: WorkspaceServiceDeps

  constructor(deps: WorkspaceServiceDeps) {
    this.deps = deps
  }

  async list(): Promise<WorkspaceView[]> {
    return (await this.deps.workspaces.list()).map(workspace => this.view(workspace))
  }

  get(id: string): Promise<WorkspaceView> {
    return this.mustGet(id)
  }

  /** Creates the first vesks in a database that never had one. */
  seedDefaults(): Promise<void> {
    const { transaction, workspaces } = this.deps
    return transaction(async () => {
      if ((await workspaces.countAll()) > 0) return
      for (const name of DEFAULT_WORKSPACE_NAMES) await this.create(name)
    })
  }

  create(name: string): Promise<Workspace> {
    const { clock, transaction, workspaces } = this.deps
    return transaction(async () => {
      const at = clock.now().toISOString()
      const workspace: Workspace = {
        id: randomUUID(),
        name: workspaceName(name),
        sortOrder: nextOrder(await workspaces.list()),
        todoLabel: null,
        doneLabel: null,
        hiddenFields: null,
        resources: [],
        createdAt: at,
        updatedAt: at,
      }
      await workspaces.insert(workspace)
      return workspace
    })
  }

  rename(id: string, name: string): Promise<WorkspaceView> {
    const { clock, transaction, workspaces } = this.deps
    return transaction(async () => {
      const workspace = await this.mustGet(id)
      const renamed = { ...workspace, name: workspaceName(name), updatedAt: clock.now().toISOString() }
      await workspaces.update(renamed)
      return renamed
    })
  }

  /** Its tasks, notes and session records stay. */
  delete(id: string): Promise<void> {
    const { clock, sessionNames, transaction, workspaces } = this.deps
    return sessionNames.remove({ workspaceId: id }, () =>
      transaction(async () => {
        await this.mustGet(id)
        await workspaces.tombstone(id, clock.now().toISOString())
      }),
    )
  }

  /** A new resource opens with the next session. */
  addResource(
    workspaceId: string,
    kind: ResourceKind,
    target: string,
    label: string,
  ): Promise<WorkspaceView> {
    const { here, transaction, workspaces } = this.deps
    return transaction(async () => {
      const { resources } = await this.mustGet(workspaceId)
      const address = target.trim()
      if (!address) throw refusal('enterATarget')
      if (kind === 'url' && !/^[a-z][a-z0-9+.-]*:\/\//i.test(address)) throw refusal('uRLsMustStartWithHttps')
      await workspaces.insertResource({
        id: randomUUID(),
        workspaceId,
        kind,
        target: address,
        label: label.trim() || address,
        sortOrder: nextOrder(resources),
        openOnStart: true,
        originOs: here.os,
        originDeviceId: here.deviceId,
      })
      return this.mustGet(workspaceId)
    })
  }

  removeResource(workspaceId: string, resourceId: string): Promise<WorkspaceView> {
    const { transaction, workspaces } = this.deps
    return transaction(async () => {
      await this.mustGet(workspaceId)
      await workspaces.deleteResource(resourceId)
      return this.mustGet(workspaceId)
    })
  }

  /** On a device that did not create the resource, the arguments are stored in its local binding. */
  setResourceArgs(workspaceId: string, resourceId: string, args: string): Promise<WorkspaceView> {
    return this.changeResource(workspaceId, resourceId, resource => {
      if (resource.kind !== 'app') throw refusal('launchArgumentsAreOnlyAvailableForApps')
      const line = args.trim() || undefined
      if (resource.originDeviceId === this.deps.here.deviceId) return { ...resource, args: line }
      // Without arguments of its own, an unbound app starts with those of the other device.
      const binds = line || resource.args ? resource.target : undefined
      return { ...resource, localTarget: resource.localTarget ?? binds, localArgs: line }
    })
  }

  /** Binds the resource to a path or address on this device; an empty target removes the binding. */
  bindResource(workspaceId: string, resourceId: string, localTarget: string | null): Promise<WorkspaceView> {
    return this.changeResource(workspaceId, resourceId, resource => {
      if (resource.kind === 'url') throw refusal('uRLsUseTheSameAddressOnEveryDevice')
      return { ...resource, localTarget: localTarget?.trim() || undefined, localArgs: undefined }
    })
  }

  setResourceOpenOnStart(workspaceId: string, resourceId: string, on: boolean): Promise<WorkspaceView> {
    return this.changeResource(workspaceId, resourceId, resource => ({
      ...resource,
      openOnStart: on === true,
    }))
  }

  async openResource(workspaceId: string, resourceId: string): Promise<OpenResult> {
    return this.openHere(await this.mustGetResource(workspaceId, resourceId))
  }

  /** Opens all resources, one after another. */
  async openAll(workspaceId: string): Promise<OpenResult[]> {
    const results: OpenResult[] = []
    for (const resource of (await this.mustGet(workspaceId)).resources) {
      results.push(await this.openHere(resource))
    }
    return results
  }

  private async openHere(resource: ResourceView): Promise<OpenResult> {
    const { here, opener } = this.deps
    if (!(await findHere(resource, here)))
      return { resourceId: resource.id, ok: false, error: refusalText('resourceNotBoundHere') }
    return opener.open(openable(bare(resource)))
  }

  private changeResource(
    workspaceId: string,
    resourceId: string,
    change: (resource: Resource) => Resource,
  ): Promise<WorkspaceView> {
    const { transaction, workspaces } = this.deps
    return transaction(async () => {
      const resource = await this.mustGetResource(workspaceId, resourceId)
      await workspaces.updateResource(change(bare(resource)))
      return this.mustGet(workspaceId)
    })
  }

  private async mustGet(id: string): Promise<WorkspaceView> {
    const workspace = await this.deps.workspaces.get(id)
    if (!workspace) throw refusal('couldNotFindTheVesk')
    return this.view(workspace)
  }

  private async mustGetResource(workspaceId: string, resourceId: string): Promise<ResourceView> {
    const { resources } = await this.mustGet(workspaceId)
    const resource = resources.find(({ id }) => id === resourceId)
    if (!resource) throw refusal('couldNotFindTheResource')
    return resource
  }

  private view(workspace: Workspace): WorkspaceView {
    const { here } = this.deps
    return {
      ...workspace,
      resources: workspace.resources.map(resource => ({
        ...resource,
        boundHere: usableHere(resource, here),
      })),
    }
  }
}

function workspaceName(name: string): string {
  const trimmed = name.trim()
  if (!trimmed) throw refusal('nameMissing')
  return trimmed
}
