/**
 * The answer to a request to leave: to close a window, quit, change the account or export. `ok` false: it can't be
 * left now, and `reason` is the message for the user.
 */
export type LeaveResult =
  | { ok: true }
  | {
      ok: false
      reason: string
      /** Nothing to settle: work hasn't ended, or a window doesn't answer. The user may leave all the same. */
      unfinished?: boolean
    }
