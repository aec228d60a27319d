import { randomUUID } from 'node:crypto'
import type { Clock } from '#main/clock.ts'
import { nextOrder } from '#main/database/next-order.ts'
import type { Transaction } from '#main/database/queryable.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { Group } from '#shared/records/group.ts'
import type { SqliteGroupRepo } from './group-repository.ts'
import type { SqliteWorkspaceRepo } from './workspace-repository.ts'
import type { SessionNames } from './workspace-service.ts'

export interface GroupServiceDeps {
  groups: SqliteGroupRepo
  workspaces: SqliteWorkspaceRepo
  clock: Clock
  transaction: Transaction
  sessionNames: SessionNames
}

export class GroupService {
  private readonly deps: GroupServiceDeps

  constructor(deps: GroupServiceDeps) {
    this.deps = deps
  }

  list(): Promise<Group[]> {
    return this.deps.groups.list()
  }

  create(name: string): Promise<Group> {
    const { groups, clock, transaction } = this.deps
    return transaction(async () => {
      const at = clock.now().toISOString()
      const group: Group = {
        id: randomUUID(),
        name: groupName(name),
        sortOrder: nextOrder(await groups.list()),
        createdAt: at,
        updatedAt: at,
      }
      await groups.insert(group)
      return group
    })
  }

  rename(id: string, name: string): Promise<Group> {
    const { groups, clock, transaction } = this.deps
    return transaction(async () => {
      const group = await this.mustGet(id)
      const renamed = { ...group, name: groupName(name), updatedAt: clock.now().toISOString() }
      await groups.update(renamed)
      return renamed
    })
  }

  /** Puts a vesk into the group, or out of any group when `groupId` is null. */
  assign(workspaceId: string, groupId: string | null): Promise<void> {
    const { workspaces, clock, transaction } = this.deps
    return transaction(async () => {
      if (typeof workspaceId !== 'string' || (groupId !== null && typeof groupId !== 'string')) {
        throw refusal('veskOrGroupInvalid')
      }
      if (groupId !== null) await this.mustGet(groupId)
      const workspace = await workspaces.get(workspaceId)
      if (!workspace) throw refusal('couldNotFindTheVesk')
      const { groupId: _left, ...ungrouped } = workspace
      await workspaces.update({
        ...ungrouped,
        ...(groupId !== null && { groupId }),
        updatedAt: clock.now().toISOString(),
      })
    })
  }

  /** Its vesks stay, without a group; its sessions keep its last name. */
  async delete(id: string): Promise<void> {
    if (typeof id !== 'string') throw refusal('groupInvalid')
    const { groups, workspaces, clock, transaction, sessionNames } = this.deps
    return sessionNames.remove({ groupId: id }, () =>
      transaction(async () => {
        await this.mustGet(id)
        const at = clock.now().toISOString()
        for (const { groupId, ...workspace } of await workspaces.list()) {
          if (groupId === id) await workspaces.update({ ...workspace, updatedAt: at })
        }
        await groups.tombstone(id, at)
      }),
    )
  }

  private async mustGet(id: string): Promise<Group> {
    if (typeof id !== 'string') throw refusal('groupInvalid')
    const group = await this.deps.groups.get(id)
    if (!group) throw refusal('groupMissing')
    return group
  }
}

export function groupName(name: unknown): string {
  const trimmed = typeof name === 'string' ? name.trim() : ''
  if (trimmed === '' || trimmed.length > 120) throw refusal('groupName')
  return trimmed
}
