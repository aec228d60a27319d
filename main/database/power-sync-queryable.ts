import { AsyncLocalStorage } from 'node:async_hooks'
import type { LockContext, PowerSyncDatabase } from '@powersync/node'
import { refusal } from '#shared/language/refusal.ts'
import { storableText } from '#shared/storable-text.ts'
import { databaseFault } from './damage.ts'
import type { Queryable, SqlValue } from './queryable.ts'
import { splitStatements } from './split-statements.ts'

/**
 * The database of an account's profile, through the sync client: one connection writes on its own thread,
 * others read.
 */
export class PowerSyncQueryable implements Queryable {
  private readonly db: PowerSyncDatabase
  private readonly damaged: () => void
  private readonly inside = new AsyncLocalStorage<{ open: boolean; connection: LockContext }>()

  /** `damaged` is called when a statement meets a damaged page. */
  constructor(db: PowerSyncDatabase, damaged: () => void) {
    this.db = db
    this.damaged = damaged
  }

  async execute(sql: string, params: readonly SqlValue[] = []): Promise<void> {
    await this.write(connection => connection.execute(sql, bound(params))).catch(this.failed)
  }

  getAll<Row>(sql: string, params: readonly SqlValue[] = []): Promise<Row[]> {
    return this.target().getAll<Row>(sql, bound(params)).catch(this.failed)
  }

  getOptional<Row>(sql: string, params: readonly SqlValue[] = []): Promise<Row | null> {
    return this.target().getOptional<Row>(sql, bound(params)).catch(this.failed)
  }

  async executeScript(sql: string): Promise<void> {
    await this.write(async () => {
      for (const statement of splitStatements(sql)) await this.execute(statement)
    })
  }

  async transaction<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.inside.getStore()?.open) return work()
    // The client's own write transaction doesn't roll back when its COMMIT fails, and later writes are lost in it.
    return this.write(async connection => {
      await connection.execute('BEGIN IMMEDIATE')
      try {
        const result = await work()
        await connection.execute('COMMIT')
        return result
      } catch (error) {
        // After some failures SQLite has already rolled back, and this fails.
        await connection.execute('ROLLBACK').catch(() => {})
        throw error
      }
    })
  }

  close(): Promise<void> {
    return this.db.close()
  }

  private readonly failed = (error: unknown): never => {
    if (databaseFault(error) !== 'damaged') throw error
    this.damaged()
    throw Object.assign(refusal('theDataFileIsDamaged'), { cause: error })
  }

  /**
   * A commit made here is on disk when it returns, so that a power cut never loses uploaded changes. The sync client's
   * own commits don't wait for the disk: it can download again, and the server ignores a repeated upload.
   */
  private write<Result>(work: (connection: LockContext) => Promise<Result>): Promise<Result> {
    const running = this.inside.getStore()
    if (running?.open) return work(running.connection)
    return this.db.writeLock(async connection => {
      await connection.execute('PRAGMA synchronous = FULL')
      const context = { open: true, connection }
      try {
        return await this.inside.run(context, () => work(connection))
      } finally {
        context.open = false
        await connection.execute('PRAGMA synchronous = NORMAL')
      }
    })
  }

  /** The connection of the running transaction; a call that outlives its transaction uses none. */
  private target(): LockContext | PowerSyncDatabase {
    const context = this.inside.getStore()
    return context?.open ? context.connection : this.db
  }
}

/** Any text written here may be uploaded, so characters that the server would refuse are replaced. */
const bound = (params: readonly SqlValue[]): SqlValue[] =>
  params.map(value => (typeof value === 'string' ? storableText(value) : value))
