import { errorMessage } from '#shared/error-message.ts'
import { Store } from '../ui/store.ts'

/** Why the window can't be left yet, in the user's words; null or nothing lets it go. */
export type LeaveCheck = () => string | null | Promise<string | null>

type Flush = (seal: boolean) => Promise<void>

/** The editors whose input still has to be written before this window may be left. */
export const liveDrafts = new Set<Flush>()

const checks = new Map<LeaveCheck, LeaveCheck | undefined>()

/** Lets a screen hold up a leave; `preserve` stands in for the check while an export keeps everything as it is. */
export function registerLeaveCheck(check: LeaveCheck, preserve?: LeaveCheck): () => void {
  checks.set(check, preserve)
  return () => void checks.delete(check)
}

/**
 * The window's part of leaving: drafts are written first, then each check may object. Null when it may be left.
 * `closing` says that the account stays as it is: then the user may decide to leave without a draft that can't be
 * written.
 */
export async function prepareProfileLeave(preserveDrafts = false, closing = false): Promise<string | null> {
  const flushes = [...liveDrafts].map(flush => flush(preserveDrafts))
  if (closing && lostDrafts.get()?.accepted) {
    // The answer holds while the fault lasts: another window may still refuse this round, and need an answer too.
    const written = await Promise.allSettled(flushes)
    if (written.every(({ status }) => status === 'fulfilled')) lostDrafts.set(null)
    return null
  }
  try {
    await Promise.all(flushes)
  } catch (failure) {
    const reason = errorMessage(failure)
    if (closing) lostDrafts.set({ reason, accepted: false })
    return reason
  }
  lostDrafts.set(null)
  try {
    for (const [check, preserve] of [...checks]) {
      const reason = await (preserveDrafts ? preserve : check)?.()
      if (reason) return reason
    }
    return null
  } catch (failure) {
    return errorMessage(failure)
  }
}

/** Why the last attempt to close was refused, when a draft couldn't be written, and the user's answer to it. */
export interface LostDrafts {
  reason: string
  /** Closing goes through from now on, whatever is lost. */
  accepted: boolean
}

export const lostDrafts = new Store<LostDrafts | null>(null)
