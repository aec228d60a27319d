import { type Answer, type Call, Refused } from './http.ts'
import type { Store } from './store.ts'

/**
 * The API server's routes under /calendar/. Their implementation uses the app's code, so it is passed to
 * `startCloud`.
 */
export interface CalendarService {
  handle(call: Call, accountId: string): Promise<Answer | 'streaming'>
  /** Runs in the transaction that deletes the account, after its rows. */
  forget(accountId: string): void
  stop(): Promise<void>
}

export type MakeCalendarService = (store: Store) => CalendarService

/** For a cloud without a calendar service: every calendar stays on its devices. */
export const noCalendarService: MakeCalendarService = () => ({
  async handle({ path }) {
    if (path !== '/calendar/status') throw new Refused(404, { error: 'Not found' })
    return { status: 200, body: { enabled: false, state: 'no-credentials', pending: 0 } }
  },
  forget() {},
  async stop() {},
})
