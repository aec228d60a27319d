import { refusalText } from '#shared/language/refusal.ts'
import type { TableName } from '#shared/records/tables.ts'
import { failureText } from './ipc-error.ts'

/** For overlapping reads: only the newest one's answer is used. Components use `useRead`. */
export class NewestRead {
  #newest = 0
  #running = Promise.resolve()

  /** Starts a read by hand. The returned function says whether it is still the newest. */
  begin(): () => boolean {
    const own = ++this.#newest
    return () => own === this.#newest
  }

  /**
   * Reads, and calls one of the two handlers unless a newer read has started or `cancel` was called meanwhile. Resolves
   * when the newest read has been handled, so that the caller's own change is shown by then: each change also causes a
   * `data:changed`, whose read often replaces the caller's.
   */
  run<Answer>(
    read: () => Promise<Answer>,
    onAnswer: (answer: Answer) => void,
    onError: (error: string) => void,
  ): Promise<void> {
    const run: Promise<void> = this.#read(read, onAnswer, onError).then(() =>
      this.#running === run ? undefined : this.#running,
    )
    this.#running = run
    return run
  }

  /** A read that is refused because the windows are being left is repeated if they stay open. */
  async #read<Answer>(
    read: () => Promise<Answer>,
    onAnswer: (answer: Answer) => void,
    onError: (error: string) => void,
  ): Promise<void> {
    const isNewest = this.begin()
    let answer: Answer
    try {
      answer = await read()
    } catch (failure) {
      if (!isNewest()) return
      const again = () => {
        if (isNewest()) void this.run(read, onAnswer, onError)
      }
      return repeatsLater(failure, again) ? undefined : onError(failureText(failure))
    }
    if (isNewest()) onAnswer(answer)
  }

  /** Ignores the answers of all reads in progress. */
  cancel(): void {
    this.#newest++
  }
}

/**
 * Whether a read failed only because the windows are being left. Its error then isn't shown: `again` is called if they
 * stay open.
 */
export function repeatsLater(failure: unknown, again: () => unknown): boolean {
  if (!String(failure).includes(refusalText('leaving'))) return false
  const stop = orvanel.account.onChanged(({ phase }) => {
    if (phase !== 'idle') return
    stop()
    again()
  })
  return true
}

/** When to read again. */
export interface ReadTriggers {
  /** A `data:changed` event that names one of these tables. */
  tables?: readonly TableName[]
  /** Also when the window gets the focus. */
  onFocus?: boolean
}

/** Calls `listener` on each of the triggers. Returns the function that unsubscribes. */
export function followChanges({ tables = [], onFocus }: ReadTriggers, listener: () => unknown): () => void {
  const notify = () => void listener()
  // No listener without tables: each of a board's hundreds of pictures has such a read.
  const unsubscribe =
    tables.length > 0
      ? orvanel.data.onChanged(change => tables.some(table => change.tables.includes(table)) && notify())
      : undefined
  if (onFocus) window.addEventListener('focus', notify)
  return () => {
    unsubscribe?.()
    if (onFocus) window.removeEventListener('focus', notify)
  }
}
