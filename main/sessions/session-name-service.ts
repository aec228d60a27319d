import type { Transaction } from '#main/database/queryable.ts'
import { unfilled } from '#main/unfilled.ts'
import type { SqliteGroupRepo } from '#main/vesks/group-repository.ts'
import type { SqliteWorkspaceRepo } from '#main/vesks/workspace-repository.ts'
import type { SqliteSyncRepo } from './calendar-sync-repository.ts'
import type { NameScope, SqliteSessionRepo } from './session-repository.ts'

export interface SessionNameServiceDeps {
  workspaces: Pick<SqliteWorkspaceRepo, 'list' | 'get'>
  groups: Pick<SqliteGroupRepo, 'list' | 'get'>
  sessions: Pick<SqliteSessionRepo, 'renameSnapshots'>
  sync: Pick<SqliteSyncRepo, 'get' | 'markTitleDirty'>
  transaction: Transaction
}

/** Carries new names of vesks and groups into their session records, a few at a time. */
export class SessionNameService {
  private readonly deps: SessionNameServiceDeps

  constructor(deps: SessionNameServiceDeps) {
    this.deps = deps
  }

  /** Answers how many sessions it renamed; the rest waits for the next sweep. */
  async sweep(): Promise<number> {
    return unfilled(this.deps)
  }

  /** Runs the owner's `deletion` once all its sessions carry its last name. */
  async remove(scope: NameScope, deletion: () => Promise<void>): Promise<void> {
    return unfilled(scope, deletion)
  }
}
