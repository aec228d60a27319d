import { normalizeAuthOrigin } from '#main/account/identity.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { KeyValueStore } from '../google/types.ts'
import type { RemoteCalendar, ServerCalendarStatus } from './remote-calendar.ts'

/** Written once and never removed: its presence makes the move to the server permanent. */
const KV_SERVER_ORIGIN = 'calendarServerOrigin'

/** The server that the calendar has moved to, else the configured one, else none. */
export async function selectCalendarServer(
  kv: Pick<KeyValueStore, 'get'>,
  configured?: string | null,
): Promise<string | null> {
  const origin = (await kv.get(KV_SERVER_ORIGIN)) || configured
  return origin ? normalizeAuthOrigin(origin) : null
}

/** The device may not do calendar work now: a move is under way, or the server can't say whether one is. */
export class LocalCalendarPaused extends Error {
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

/** Decides for each call whether the device or the server does it, so that the two never write side by side. */
export class CalendarRoute {
  private readonly deps: CalendarRouteDeps
  private readonly localWork = new Set<Promise<unknown>>()
  private permanent = false
  private pausing = false
  private connecting = false
  private fencing: Promise<void> | null = null

  constructor(deps: CalendarRouteDeps) {
    this.deps = deps
  }

  /** The server is the writer, or is becoming it. */
  get isOnServer(): boolean {
    return this.permanent || this.pausing
  }

  /** Runs exactly one of the two calls. The local one never starts without an answer from the server. */
  async run<Result>(local: Call<Result>, server: Call<Result>): Promise<Result> {
    if (await this.remembered()) return server()
    if (this.pausing && this.connecting) throw new LocalCalendarPaused()
    const status = await this.remoteStatus().catch(cause => {
      throw new LocalCalendarPaused({ cause })
    })
    await this.follow(status)
    if (this.permanent) return server()
    if (this.pausing) throw new LocalCalendarPaused()

    const work = local()
    this.localWork.add(work)
    try {
      return await work
    } finally {
      this.localWork.delete(work)
    }
  }

  /** For background work, which waits for its next turn instead of failing. */
  async runLocal<Result>(local: Call<Result>, deferred: Call<Result>): Promise<Result> {
    try {
      return await this.run(local, deferred)
    } catch (error) {
      if (error instanceof LocalCalendarPaused) return deferred()
      throw error
    }
  }

  /** Whether the calendar has moved for good. */
  async remembered(): Promise<boolean> {
    if (!this.permanent && (await this.deps.kv.get(KV_SERVER_ORIGIN))) this.permanent = true
    return this.permanent
  }

  /** The server's status, which the route has followed by then. */
  async refresh(signal?: AbortSignal): Promise<ServerCalendarStatus> {
    await this.remembered()
    const status = await this.remoteStatus(signal)
    await this.follow(status)
    return status
  }

  /** While a connection runs, no status ends a pause; its end does, unless the calendar has moved. */
  async whileConnecting<Result>(connect: Call<Result>): Promise<Result> {
    this.connecting = true
    try {
      return await connect()
    } finally {
      this.connecting = false
      this.resume()
    }
  }

  /** Pauses local work, and waits for what is running. */
  async drain(): Promise<void> {
    this.pausing = true
    await Promise.allSettled(this.localWork)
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

  private async remoteStatus(signal?: AbortSignal): Promise<ServerCalendarStatus> {
    const status = await this.deps.remote.status(signal)
    if (typeof status?.enabled !== 'boolean') throw refusal('couldNotCheckTheServerCalendarConnection')
    return status
  }

  private async follow(status: ServerCalendarStatus): Promise<void> {
    if (status.enabled) await this.fence()
    else if (status.state === 'prepared') this.pausing = true
    else this.resume()
  }

  /** Not during the fence: an answer from before the move may arrive then, and would let a second writer start. */
  private resume(): void {
    if (!this.connecting && !this.fencing && !this.permanent) this.pausing = false
  }
}
