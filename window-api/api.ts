import type { Channel } from '#main/ipc/channel.ts'
import type { Served } from '#main/served.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { ScheduleSearchInput, SearchBatchResult, SearchBatchTarget } from '#shared/records/calendar.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'
import type { TableName } from '#shared/records/tables.ts'
import type { UpdateState } from '#shared/records/updates.ts'

/** The record `orvanel`, a window's one way out of its page. Each request is a line of a `main/<topic>/channels.ts`. */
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

type Ask<Request> =
  Request extends Channel<infer Operation>
    ? Operation extends (...args: infer Args) => infer Answer
      ? (...args: Args) => Promise<Awaited<Answer>>
      : never
    : never

interface BatchSearch {
  /** Hands each calendar's result to `receive` as soon as it has come, each calendar once. */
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

/** `ok` false: the window holds something that has to be dealt with first; `reason` is shown as it comes. */
export type LeaveResult = { ok: true } | { ok: false; reason: string }

export type LeaveHandler = (
  changingProfile: boolean,
  preserveDrafts: boolean,
  exporting: boolean,
) => LeaveResult | Promise<LeaveResult>

interface Listeners {
  data: { onChanged(listener: (change: DataChange) => void): Unsubscribe }
  account: {
    onChanged(listener: (status: AccountStatus) => void): Unsubscribe
    /** One handler at a time: it saves what the window holds before the profile is left. */
    onPrepareLeave(handler: LeaveHandler): Unsubscribe
  }
  sync: { onChanged(listener: (status: SyncStatus) => void): Unsubscribe }
  updates: { onChanged(listener: (state: UpdateState) => void): Unsubscribe }
  activity: { onChanged(listener: () => void): Unsubscribe }
  /** One listener at a time; a request that came before it is kept for it. */
  settings: { onOpen(listener: () => void): Unsubscribe }
  floating: {
    onCollapsed(listener: (collapsed: boolean) => void): Unsubscribe
    /** One listener at a time; the last request that came before it is kept for it. */
    onReveal(listener: (target: FloatingTarget, stopTimer: boolean) => void): Unsubscribe
  }
}
