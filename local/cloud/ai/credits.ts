import type { ServerClock } from '../server-clock.ts'
import type { Store } from '../store.ts'

const MONTHLY_CREDITS = 100

export const AI_SCHEMA = `
  -- For a text request, only its hash is stored; for a background, also the chosen picture.
  CREATE TABLE IF NOT EXISTS ai_requests (
    account_id TEXT NOT NULL,
    id TEXT NOT NULL,
    feature TEXT NOT NULL,
    hash TEXT NOT NULL,
    cost INTEGER NOT NULL,
    month TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    state TEXT NOT NULL CHECK (state IN ('pending', 'succeeded', 'failed')),
    room TEXT,
    error TEXT,
    PRIMARY KEY (account_id, id)
  ) STRICT;

  -- Monthly allowances set by tests.
  CREATE TABLE IF NOT EXISTS ai_allowances (
    account_id TEXT NOT NULL,
    month TEXT NOT NULL,
    credits INTEGER NOT NULL,
    used_besides INTEGER NOT NULL,
    PRIMARY KEY (account_id, month)
  ) STRICT;
`

export interface Charge {
  id: string
  feature: string
  cost: number
}

/** The balance of each account: its monthly allowance minus its requests. */
export class Credits {
  readonly #store: Store
  readonly #clock: ServerClock

  constructor(store: Store, clock: ServerClock) {
    this.#store = store
    this.#clock = clock
  }

  /** The calendar month in UTC, as YYYY-MM. */
  get month(): string {
    return new Date(this.#clock.now()).toISOString().slice(0, 7)
  }

  get resetsAt(): string {
    const now = new Date(this.#clock.now())
    return new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1)).toISOString()
  }

  balance(accountId: string): { limit: number; used: number; reserved: number } {
    const allowance = this.#store.get<{ credits: number; used_besides: number }>(
      'SELECT * FROM ai_allowances WHERE account_id = ? AND month = ?',
      accountId,
      this.month,
    )
    return {
      limit: allowance?.credits ?? MONTHLY_CREDITS,
      used: (allowance?.used_besides ?? 0) + this.#total(accountId, 'succeeded'),
      reserved: this.#total(accountId, 'pending'),
    }
  }

  set(accountId: string, given: { limit?: number; used?: number }) {
    const { limit, used } = { ...this.balance(accountId), ...given }
    this.#store.run(
      'INSERT OR REPLACE INTO ai_allowances (account_id, month, credits, used_besides) VALUES (?, ?, ?, ?)',
      accountId,
      this.month,
      limit,
      used - this.#total(accountId, 'succeeded'),
    )
  }

  charges(accountId: string): Charge[] {
    return this.#store.all<Charge>(
      "SELECT id, feature, cost FROM ai_requests WHERE account_id = ? AND state = 'succeeded' ORDER BY rowid",
      accountId,
    )
  }

  #total(accountId: string, state: string): number {
    return this.#store.get<{ total: number }>(
      'SELECT coalesce(sum(cost), 0) AS total FROM ai_requests WHERE account_id = ? AND month = ? AND state = ?',
      accountId,
      this.month,
      state,
    )!.total
  }
}
