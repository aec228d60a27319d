import type { CommonPowerSyncDatabase, PowerSyncBackendConnector } from '@powersync/node'
import { refusalText } from '#shared/language/refusal.ts'
import type { TransactionNumbers } from './transaction-numbers.ts'

/** Bad data, broken constraints and missing rights: sending the same transaction again can't help. */
const FATAL = /^(2[23].{3}|42501)$/

export interface ConnectorDeps {
  /** The origin of the sync service. */
  endpoint: string
  deviceId: string
  numbers: TransactionNumbers
  accessToken(): Promise<string | null>
  rpc(name: string, args: Record<string, unknown>): Promise<RpcAnswer>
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

/** Gives the sync client its credentials, and sends what this device changed, one local transaction at a time. */
export class OrvanelConnector implements PowerSyncBackendConnector {
  private readonly deps: ConnectorDeps
  private rejected = 0
  private alreadyApplied = 0

  constructor(deps: ConnectorDeps) {
    this.deps = deps
  }

  async fetchCredentials() {
    const token = await this.deps.accessToken()
    return token ? { endpoint: this.deps.endpoint, token } : null
  }

  async uploadData(database: CommonPowerSyncDatabase): Promise<void> {
    const transaction = await database.getNextCrudTransaction()
    if (!transaction) return
    // The client counts transactions and queue rows apart: the sign keeps one from passing for the other.
    const id = transaction.transactionId ?? -transaction.crud[0]!.clientId
    const { numbers } = this.deps
    const firstAttempt = numbers.neverSent(id)
    await numbers.markUsed(id)
    const { data, error } = await this.deps.rpc('orvanel_apply', {
      p_device_id: this.deps.deviceId,
      p_tx_id: id,
      p_ops: transaction.crud.map(
        ({ op, table, id, opData, previousValues }): UploadOp => ({
          op,
          table,
          id,
          data: opData ?? null,
          old: previousValues ?? null,
        }),
      ),
    })
    if (error && !FATAL.test(error.code ?? '')) {
      throw new Error(error.message || refusalText('syncServerUnreachable'))
    }
    if (error) {
      console.error('[orvanel] sync upload rejected:', error.code)
      this.rejected += 1
    } else if (Object(data).already_applied === true) {
      if (firstAttempt) {
        // The server means another transaction: the database was restored from a copy older than that one.
        await numbers.renumberQueued(database)
        return this.uploadData(database)
      }
      console.warn('[orvanel] sync upload already applied:', id)
      this.alreadyApplied += 1
    }
    await transaction.complete()
  }

  counts() {
    return { rejected: this.rejected, alreadyApplied: this.alreadyApplied }
  }
}
