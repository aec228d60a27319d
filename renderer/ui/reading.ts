import { refusalText } from '#shared/language/refusal.ts'
import type { TableName } from '#shared/records/tables.ts'
import { failureText } from './ipc-error.ts'

/** Orders reads that overlap: only the newest one counts, whichever answers last. Components use `useRead`. */
export class NewestRead {
  #newest = 0

  /** Starts a read by hand. The returned function says whether it is still the newest. */
  begin(): () => boolean {
    const own = ++this.#newest
    return () => own === this.#newest
  }

  /**
   * Reads, and calls one of the two handlers unless a newer read has started or `cancel` was called meanwhile. A read
   * that is refused because the windows are being left is made up for when that has come to nothing.
   */
  async run<Answer>(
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
      if (!String(failure).includes(refusalText('leaving'))) return onError(failureText(failure))
      const stop = orvanel.account.onChanged(({ phase }) => {
        if (phase !== 'idle') return
        stop()
        if (isNewest()) void this.run(read, onAnswer, onError)
      })
      return
    }
    if (isNewest()) onAnswer(answer)
  }

  /** Ignores the answers of all reads in progress. */
  cancel(): void {
    this.#newest++
  }
}

/** What makes data worth reading again. */
export interface ReadTriggers {
  /** A `data:changed` event that names one of these tables. */
  tables?: readonly TableName[]
  /** The window getting the focus. */
  onFocus?: boolean
}

/** Calls `listener` on each of the triggers. Returns the function that unsubscribes. */
export function followChanges({ tables = [], onFocus }: ReadTriggers, listener: () => unknown): () => void {
  const notify = () => void listener()
  // Each of a board's hundreds of pictures is a read without tables.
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
