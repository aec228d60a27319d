import { readFile } from 'node:fs/promises'
import type { Queryable } from '#main/database/queryable.ts'
import { writeFileAtomically } from '#main/files/write-atomically.ts'

const CLOCK_EPOCH = Date.UTC(2026, 0)
/** The server's numbers end at 2^31. A clock beyond half of that (the year 2060) is wrong, and is ignored. */
const CLOCK_LIMIT = 2 ** 30
/** How far the count jumps when it reaches numbers that were used before. */
const JUMP = 1000

/**
 * Keeps the sync client from giving a transaction a number that this device has uploaded before: the server would
 * take it for a retry and ignore it. The client counts inside the database, so its count goes back when an older copy
 * is restored. Each launch therefore continues from the highest number stored in a file beside the database or, in
 * case that file was restored too, from the clock's seconds. Queued transactions keep their numbers. If the clock is
 * wrong too, the server's answer to a first attempt shows it, and `renumberQueued` gives the queue new numbers.
 */
export class TransactionNumbers {
  private readonly db: Queryable
  private readonly file: string
  private noted = 0
  private firstOfLaunch = Number.POSITIVE_INFINITY

  constructor(db: Queryable, databaseFile: string) {
    this.db = db
    this.file = `${databaseFile}.uploaded`
  }

  /** Must run before the launch's first write to a synced table. */
  async skipUsed(): Promise<void> {
    const { db } = this
    const stored = Number(await readFile(this.file, 'utf8').catch(() => ''))
    this.noted = Number.isInteger(stored) && stored < 2 ** 31 ? stored : 0
    const seconds = Math.floor((Date.now() - CLOCK_EPOCH) / 1000)
    await db.execute('UPDATE ps_tx SET next_tx = CAST(max(next_tx, ?, ?) AS INTEGER)', [
      this.noted + 1,
      seconds < CLOCK_LIMIT ? seconds : 0,
    ])
    this.firstOfLaunch = (await db.getAll<{ next: number }>('SELECT next_tx AS next FROM ps_tx'))[0]!.next
  }

  /** Whether this transaction can't have been uploaded. One of an earlier launch may have been, before a restore. */
  neverSent(number: number): boolean {
    return number >= this.firstOfLaunch && number > this.noted
  }

  /** Raises the numbers of the queue and the count. Only for a queue of which the server has applied nothing. */
  async renumberQueued(): Promise<void> {
    await this.db.transaction(async () => {
      await this.db.execute(`UPDATE ps_crud SET tx_id = tx_id + ${JUMP}`)
      await this.db.execute(`UPDATE ps_tx SET next_tx = next_tx + ${JUMP}`)
    })
  }

  /** Must finish before the number is sent. */
  async markUsed(number: number): Promise<void> {
    if (number <= this.noted) return
    await writeFileAtomically(this.file, String(number))
    this.noted = number
  }
}
