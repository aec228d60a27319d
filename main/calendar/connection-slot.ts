import { setImmediate } from 'node:timers/promises'
import { refusal } from '#shared/language/refusal.ts'

/** Lets only one Google connection of a profile run at a time, for any account, and lets the user cancel it. */
export class ConnectionSlot {
  private running: { abort: AbortController; result: Promise<unknown> } | null = null

  async run<Result>(connect: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    if (this.running) throw refusal('finishOrCancelTheGoogleConnectionInProgress')
    const abort = new AbortController()
    const result = setImmediate()
      .then(() => connect(abort.signal))
      .finally(() => {
        this.running = null
      })
    this.running = { abort, result }
    return result
  }

  /** Resolves once the connection has ended; its caller gets the failure. */
  async cancel(): Promise<void> {
    const { running } = this
    running?.abort.abort(refusal('googleCalendarConnectionWasCancelled'))
    await running?.result.catch(() => {})
  }
}
