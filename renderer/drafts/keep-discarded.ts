import { logFailure } from '#shared/log.ts'
import { liveDrafts } from './leave.ts'

/**
 * Keeps words that the user has discarded among this device's drafts. Unlike lost input, they cause no notice at a start.
 * Like it, they are written again at the next leave if that fails. With an `id`, only the last words stay.
 */
export function keepDiscarded(label: string, words: string, id: string = crypto.randomUUID()): void {
  if (!words.trim()) return
  const write = async () => {
    await orvanel.drafts.save(id, label, JSON.stringify(words), true)
    liveDrafts.delete(write)
  }
  liveDrafts.add(write)
  write().catch(logFailure('keeping discarded words'))
}
