import { type Answer, type Call, Refused } from './http.ts'
import type { ServerClock } from './server-clock.ts'
import type { Store } from './store.ts'

/** The API server's routes under /calendar/, and the work behind them. They use the app's code, so they are handed in. */
export interface CalendarService {
  handle(call: Call, accountId: string): Promise<Answer | 'streaming'>
  /** Runs in the transaction that deletes the account, after its rows. */
  forget(accountId: string): void
  stop(): Promise<void>
}

export type MakeCalendarService = (store: Store, clock: ServerClock) => CalendarService

/** For a cloud that was given none: every calendar stays with its devices. */
export const noCalendarService: MakeCalendarService = () => ({
  async handle({ path }) {
    if (path !== '/calendar/status') throw new Refused(404, { error: 'Not found' })
    return { status: 200, body: { enabled: false, state: 'no-credentials', pending: 0 } }
  },
  forget() {},
  async stop() {},
})
