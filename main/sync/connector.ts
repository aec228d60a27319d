import type { CommonPowerSyncDatabase, PowerSyncBackendConnector } from '@powersync/node'
import { refusalText } from '#shared/language/refusal.ts'
import { fieldsOf, isRecord } from '#shared/records/reading.ts'
import type { TransactionNumbers } from './transaction-numbers.ts'

/** Invalid data, violated constraints and missing rights: sending the same transaction again can't help. */
const FATAL = /^(2[23].{3}|42501)$/

export interface ConnectorDeps {
  /** The origin of the sync service. */
  endpoint: string
  deviceId: string
  numbers: TransactionNumbers
  /** A token; a new one if the current one is `refused`. */
  accessToken(refused: string | null): Promise<string | null>
  rpc(name: string, args: Record<string, unknown>, signal: AbortSignal): Promise<RpcAnswer>
}

interface RpcAnswer {
  data: unknown
  error: { code?: string; message?: string } | null
}

/** One change as the server applies it. */
interface UploadOp {
  op: string
  table: string
  id: string
  data: object | null
  old: object | null
}

/** Gives the sync client its credentials, and uploads this device's changes, one local transaction at a time. */
export class OrvanelConnector implements PowerSyncBackendConnector {
  private readonly deps: ConnectorDeps
  private rejected = 0
  private alreadyApplied = 0
  private token: string | null = null
  private refusedToken: string | null = null
  /** The client's running requests. It disconnects only after they have ended. */
  private readonly running = new Set<AbortController>()

  constructor(deps: ConnectorDeps) {
    this.deps = deps
  }

  async fetchCredentials() {
    const token = await this.run(() => this.deps.accessToken(this.refusedToken))
    this.token = token
    return token ? { endpoint: this.deps.endpoint, token } : null
  }

  /** Called by the client when the service refuses its token or the token is about to expire. */
  invalidateCredentials(): void {
    this.refusedToken = this.token
  }

  /** Cancels the running requests. An upload may be repeated: the server recognises it by its number. */
  abort(): void {
    for (const running of this.running) running.abort()
  }

  uploadData(database: CommonPowerSyncDatabase): Promise<void> {
    return this.run(signal => this.upload(database, signal))
  }

  counts() {
    return { rejected: this.rejected, alreadyApplied: this.alreadyApplied }
  }

  private async run<Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const running = new AbortController()
    const { signal } = running
    this.running.add(running)
    try {
      return await Promise.race([
        work(signal),
        new Promise<never>((_, fail) => signal.addEventListener('abort', () => fail(signal.reason))),
      ])
    } finally {
      this.running.delete(running)
    }
  }

  private async upload(database: CommonPowerSyncDatabase, signal: AbortSignal): Promise<void> {
    const transaction = await database.getNextCrudTransaction()
    if (!transaction) return
    // The client numbers transactions and queue rows separately: the sign keeps their numbers apart.
    const id = transaction.transactionId ?? -transaction.crud[0]!.clientId
    const { numbers } = this.deps
    const firstAttempt = numbers.neverSent(id)
    await numbers.markUsed(id)
    const ops = transaction.crud.map(
      ({ op, table, id, opData, previousValues }): UploadOp => ({
        op,
        table,
        id,
        data: opData ?? null,
        old: previousValues ?? null,
      }),
    )
    const args = { p_device_id: this.deps.deviceId, p_tx_id: id, p_ops: ops }
    const { data, error } = await this.deps.rpc('orvanel_apply', args, signal)
    signal.throwIfAborted()
    // Without an error, anything but an object is the answer of a proxy, not of the server.
    if (error ? !FATAL.test(error.code ?? '') : !isRecord(data)) {
      throw new Error(error?.message || refusalText('syncServerUnreachable'))
    }
    if (error) {
      console.error('[orvanel] sync upload rejected:', error.code)
      this.rejected += 1
    } else if (fieldsOf(data).already_applied === true) {
      if (firstAttempt) {
        // The server knows this number from another transaction: the database was restored from an older copy.
        await numbers.renumberQueued()
        return this.upload(database, signal)
      }
      console.warn('[orvanel] sync upload already applied:', id)
      this.alreadyApplied += 1
    }
    await transaction.complete()
  }
}
