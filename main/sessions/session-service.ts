import type { Clock } from '#main/clock.ts'
import type { Transaction } from '#main/database/queryable.ts'
import { unfilled } from '#main/unfilled.ts'
import type { BrowserAgent, ResourceOpener, Shade } from '#main/vesks/desktop.ts'
import type { SqliteGroupRepo } from '#main/vesks/group-repository.ts'
import type { SqliteWorkspaceRepo } from '#main/vesks/workspace-repository.ts'
import type {
  AllocationEdit,
  Session,
  StartResult,
  TaskInterval,
  TaskWorkEntry,
  TrashedSession,
} from '#shared/records/session.ts'
import type { Here } from '#shared/records/workspace.ts'
import type { SqliteSyncRepo } from './calendar-sync-repository.ts'
import type { SqliteSessionRepo } from './session-repository.ts'

export interface SessionServiceDeps {
  groups: Pick<SqliteGroupRepo, 'get'>
  sessions: SqliteSessionRepo
  sync: SqliteSyncRepo
  workspaces: Pick<SqliteWorkspaceRepo, 'get' | 'list'>
  opener: ResourceOpener
  shade: Shade
  browser: BrowserAgent
  clock: Clock
  transaction: Transaction
  here: Here
}

/** What may happen to a work session, from its start to its last day in the trash. */
export class SessionService {
  private readonly deps: SessionServiceDeps

  constructor(deps: SessionServiceDeps) {
    this.deps = deps
  }

  async active(): Promise<Session | null> {
    return unfilled(this.deps)
  }

  /** Sessions running on other devices; they never block a start here. */
  async elsewhere(): Promise<Session[]> {
    return unfilled()
  }

  async taskWork(itemId: string): Promise<TaskWorkEntry[]> {
    return unfilled(itemId)
  }

  async start(workspaceId: string): Promise<StartResult> {
    return unfilled(workspaceId)
  }

  async startGroup(groupId: string): Promise<StartResult> {
    return unfilled(groupId)
  }

  /** Chooses the vesk for which a group session's time counts from now on. */
  async allocate(sessionId: string, workspaceId: string | null): Promise<Session> {
    return unfilled(sessionId, workspaceId)
  }

  /** Chooses the task whose time is recorded from now on; `expected` is the list the caller saw. */
  async recordTask(sessionId: string, itemId: string | null, expected: TaskInterval[]): Promise<Session> {
    return unfilled(sessionId, itemId, expected)
  }

  async stop(sessionId: string, log: string, edit?: AllocationEdit): Promise<Session> {
    return unfilled(sessionId, log, edit)
  }

  async discard(sessionId: string, log = ''): Promise<Session> {
    return unfilled(sessionId, log)
  }

  async record(sessionId: string): Promise<Session | null> {
    return unfilled(sessionId)
  }

  /** `since`: the instant from which the trash counts. */
  async trashed(since: string): Promise<TrashedSession[]> {
    return unfilled(since)
  }

  async trash(sessionId: string): Promise<Session> {
    return unfilled(sessionId)
  }

  async restore(sessionId: string): Promise<Session> {
    return unfilled(sessionId)
  }

  async purge(sessionId: string): Promise<void> {
    return unfilled(sessionId)
  }

  /** Answers how many sessions it deleted. */
  async purgeExpired(since: string): Promise<number> {
    return unfilled(since)
  }

  /** `seen`: the log the edit started from. */
  async editLog(sessionId: string, log: string, seen: string): Promise<Session> {
    return unfilled(sessionId, log, seen)
  }
}
