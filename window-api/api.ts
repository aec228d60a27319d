import type { Served } from '#main/app/served.ts'
import type { Channel } from '#main/ipc/channel.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { ScheduleSearchInput, SearchBatchResult, SearchBatchTarget } from '#shared/records/calendar.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'
import type { LeaveFlags, LeaveResult } from '#shared/records/leave.ts'
import type { TableName } from '#shared/records/tables.ts'
import type { UpdateState } from '#shared/records/updates.ts'

/**
 * The global `orvanel`, a window's only access to the main process. Requests are defined in
 * `main/<topic>/channels.ts`.
 */
export type OrvanelApi = {
  [Name in keyof Requests | keyof Listeners]: (Name extends keyof Requests ? Requests[Name] : unknown) &
    (Name extends keyof Listeners ? Listeners[Name] : unknown)
} & { platform: 'macos' | 'windows' }

type Requests = {
  [Name in keyof Served]: Name extends 'schedule'
    ? Omit<Asked<Served[Name]>, 'searchBatch'> & BatchSearch
    : Asked<Served[Name]>
}

type Asked<Namespace> = { [Name in keyof Namespace]: Ask<Namespace[Name]> }

/** An operation that answers with a promise keeps its type parameters. */
type Ask<Request> =
  Request extends Channel<infer Operation>
    ? Operation extends (...args: never[]) => Promise<unknown>
      ? Operation
      : Operation extends (...args: infer Args) => infer Answer
        ? (...args: Args) => Promise<Awaited<Answer>>
        : never
    : never

interface BatchSearch {
  /** Calls `receive` once for each calendar, as soon as its result arrives. */
  searchBatch(
    requestId: string,
    targets: SearchBatchTarget[],
    input: ScheduleSearchInput,
    receive: (result: SearchBatchResult) => void,
  ): Promise<void>
}

/** Ends a subscription. */
export type Unsubscribe = () => void

export interface DataChange {
  tables: TableName[]
}

export type LeaveHandler = (...flags: LeaveFlags) => LeaveResult | Promise<LeaveResult>

interface Listeners {
  data: { onChanged(listener: (change: DataChange) => void): Unsubscribe }
  account: {
    onChanged(listener: (status: AccountStatus) => void): Unsubscribe
    /** One handler at a time. It saves the window's input before the profile is left. */
    onPrepareLeave(handler: LeaveHandler): Unsubscribe
  }
  sync: { onChanged(listener: (status: SyncStatus) => void): Unsubscribe }
  updates: { onChanged(listener: (state: UpdateState) => void): Unsubscribe }
  activity: { onChanged(listener: () => void): Unsubscribe }
  /** One listener at a time. An event that arrived earlier is delivered on subscribing. */
  settings: { onOpen(listener: () => void): Unsubscribe }
  edit: {
    /** Undo and Redo of the application menu. */
    onStep(listener: (step: 'undo' | 'redo') => void): Unsubscribe
    /** Does what the keys for Undo and Redo do in a plain field. */
    stepInField(step: 'undo' | 'redo'): Promise<void>
  }
  floating: {
    onCollapsed(listener: (collapsed: boolean) => void): Unsubscribe
    /** One listener at a time. The last event that arrived earlier is delivered on subscribing. */
    onReveal(listener: (target: FloatingTarget, stopTimer: boolean) => void): Unsubscribe
  }
}
