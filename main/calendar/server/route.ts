import { normalizeAuthOrigin } from '#main/account/identity.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { KeyValueStore } from '../google/types.ts'
import { SweepOver, type Turn } from '../ledger/turn.ts'
import { currentZone } from '../manager.ts'
import type { RemoteCalendar, ServerCalendarStatus } from './remote-calendar.ts'

/** Written once and never removed: its presence makes the move to the server permanent. */
const KV_SERVER_ORIGIN = 'calendarServerOrigin'

/** How long a sweep may continue after an answer of the server. After a longer pause, the device may have slept. */
const FRESH_MS = 60_000

/** Calls this soon after an answer use it too: the calendar page reads its calendars one by one. */
const MOMENT_MS = 2000

/** The server that the calendar has moved to, else the configured one, else none. */
export async function selectCalendarServer(
  kv: Pick<KeyValueStore, 'get'>,
  configured?: string | null,
): Promise<string | null> {
  const origin = (await kv.get(KV_SERVER_ORIGIN)) || configured
  return origin ? normalizeAuthOrigin(origin) : null
}

/** The device may not do calendar work now: a move is running, or the server can't say whether one is. */
export class LocalCalendarPaused extends SweepOver {
  constructor(options?: ErrorOptions) {
    super(refusalText('checkTheServerCalendarStatusAndTryAgain'), options)
  }
}

export interface CalendarRouteDeps {
  remote: Pick<RemoteCalendar, 'status'>
  kv: KeyValueStore
  origin: string
}

type Call<Result> = () => Promise<Result>

/** Decides for each call whether the device or the server handles it, so that the two never write at the same time. */
export class CalendarRoute {
  private readonly deps: CalendarRouteDeps
  private readonly localWork = new Set<Promise<unknown>>()
  private permanent = false
  private pausing = false
  private connecting = false
  private fencing: Promise<void> | null = null
  private asking: Promise<ServerCalendarStatus> | null = null
  private answeredAt = Number.NEGATIVE_INFINITY
  /** Sent once after each start and when it changes, or two devices in two zones would overwrite each other's. */
  private sentZone: string | null = null

  constructor(deps: CalendarRouteDeps) {
    this.deps = deps
  }

  /** The server writes the calendar, or is about to. */
  get isOnServer(): boolean {
    return this.permanent || this.pausing
  }

  /** Runs exactly one of the two calls. The local one never starts without an answer from the server. */
  async run<Result>(local: Call<Result>, server: Call<Result>): Promise<Result> {
    return (await this.isLocal()) ? this.track(local()) : server()
  }

  /**
   * For sweeps, which are deferred instead of failing. A sweep runs each of its records as a `turn`: the
   * sweep itself may take hours, and a move can't wait for its end.
   */
  async runLocal<Result>(local: Call<Result>, deferred: Call<Result>): Promise<Result> {
    try {
      // The backlog that a first connection starts would otherwise compete with the move that follows.
      if (this.connecting) return await deferred()
      return await ((await this.isLocal()) ? local() : deferred())
    } catch (error) {
      if (error instanceof LocalCalendarPaused) return deferred()
      throw error
    }
  }

  readonly turn: Turn = async work => {
    const mayWork = this.answeredWithin(FRESH_MS) || (await this.isLocal())
    if (!mayWork || this.connecting || this.isOnServer) throw new LocalCalendarPaused()
    return this.track(work())
  }

  /** Whether the calendar has moved for good. */
  async remembered(): Promise<boolean> {
    if (!this.permanent && (await this.deps.kv.get(KV_SERVER_ORIGIN))) this.permanent = true
    return this.permanent
  }

  /** The server's status, after applying it to this route. */
  async refresh(signal?: AbortSignal): Promise<ServerCalendarStatus> {
    await this.remembered()
    const status = await this.remoteStatus(signal)
    await this.follow(status)
    return status
  }

  /** While a connection runs, no status ends a pause. The end of the connection does, unless the calendar has moved. */
  async whileConnecting<Result>(connect: Call<Result>): Promise<Result> {
    this.connecting = true
    try {
      return await connect()
    } finally {
      this.connecting = false
      this.resume()
    }
  }

  /** Pauses local work, and waits until the running work has ended. */
  async drain(signal?: AbortSignal): Promise<void> {
    this.pausing = true
    const cancelled = Promise.withResolvers<never>()
    const cancel = () => cancelled.reject(signal?.reason)
    signal?.addEventListener('abort', cancel)
    try {
      signal?.throwIfAborted()
      await Promise.race([Promise.allSettled(this.localWork), cancelled.promise])
    } finally {
      signal?.removeEventListener('abort', cancel)
    }
  }

  /** After this, no local calendar work runs in this profile again. */
  async fence(): Promise<void> {
    this.pausing = true
    if (this.permanent) return
    this.fencing ??= this.drain()
      .then(async () => {
        await this.deps.kv.set(KV_SERVER_ORIGIN, this.deps.origin)
        this.permanent = true
      })
      .finally(() => {
        this.fencing = null
      })
    await this.fencing
  }

  /** Whether the device may work. False once the server does the work; throws while neither may. */
  private async isLocal(): Promise<boolean> {
    if (await this.remembered()) return false
    if (this.pausing && this.connecting) throw new LocalCalendarPaused()
    if (!this.pausing && this.answeredWithin(MOMENT_MS)) return true
    const status = await this.remoteStatus().catch(cause => {
      throw new LocalCalendarPaused({ cause })
    })
    await this.follow(status)
    if (this.permanent) return false
    if (this.pausing) throw new LocalCalendarPaused()
    return true
  }

  private answeredWithin(ms: number): boolean {
    const age = Date.now() - this.answeredAt
    return age >= 0 && age <= ms
  }

  private async track<Result>(work: Promise<Result>): Promise<Result> {
    this.localWork.add(work)
    try {
      return await work
    } finally {
      this.localWork.delete(work)
    }
  }

  /** Calls at almost the same time share one request; a cancellable one has its own. */
  private remoteStatus(signal?: AbortSignal): Promise<ServerCalendarStatus> {
    if (signal) return this.askServer(signal)
    this.asking ??= this.askServer().finally(() => {
      this.asking = null
    })
    return this.asking
  }

  private async askServer(signal?: AbortSignal): Promise<ServerCalendarStatus> {
    const askedAt = Date.now()
    const zone = currentZone()
    const isNewZone = this.permanent && zone !== this.sentZone
    const status = await this.deps.remote.status(signal, isNewZone ? zone : undefined)
    if (typeof status?.enabled !== 'boolean') throw refusal('couldNotCheckTheServerCalendarConnection')
    if (isNewZone) this.sentZone = zone
    this.answeredAt = askedAt
    return status
  }

  private async follow(status: ServerCalendarStatus): Promise<void> {
    if (status.enabled) await this.fence()
    else if (status.state === 'prepared') this.pausing = true
    else this.resume()
  }

  /** Not during the fence: an answer sent before the move may arrive then, and would let a second writer start. */
  private resume(): void {
    if (!this.connecting && !this.fencing && !this.permanent) this.pausing = false
  }
}
