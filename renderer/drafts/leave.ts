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

/** The window's part of leaving: drafts are written first, then each check may object. Null when it may be left. */
export async function prepareProfileLeave(preserveDrafts = false): Promise<string | null> {
  try {
    await Promise.all([...liveDrafts].map(flush => flush(preserveDrafts)))
    for (const [check, preserve] of [...checks]) {
      const reason = await (preserveDrafts ? preserve : check)?.()
      if (reason) return reason
    }
    return null
  } catch (failure) {
    return failure instanceof Error ? failure.message : String(failure)
  }
}
