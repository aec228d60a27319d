import { useContext, useEffect } from 'react'
import { type LeaveCheck, registerLeaveCheck } from '../drafts/leave.ts'
import { useLatest } from '../ui/use-latest.ts'
import { ChecksContext, type Flush, type Place } from './checks.ts'

interface LeaveOptions {
  /** Where the screen stands. With it, the screen is also asked before the main window navigates. */
  place?: Place | undefined
  /** Asked before a navigation in place of `check`, where the two differ. */
  flush?: Flush
  /** Asked before an export in place of `check`. Without it the screen doesn't hold up an export. */
  preserve?: LeaveCheck
}

/**
 * Lets a screen with unsaved input refuse to be left. `check` runs before the window closes or the account changes,
 * and with a `place` before a navigation too. It saves what it can and returns null, or returns the reason to stay.
 * The callbacks may be new on every render.
 *
 * An input that refuses locks the user in until it is settled. So:
 * - The check ends: it waits for writes, never for a read or for the user, whose answer starts a leave anew.
 * - What it refuses for is in sight, or is brought there by the check.
 * - Input whose subject was deleted elsewhere no longer refuses, and stays as a draft.
 */
export function useLeaveCheck(check: LeaveCheck, { place, flush, preserve }: LeaveOptions = {}): void {
  const checks = useContext(ChecksContext)
  const latest = useLatest({ check, flush, preserve })
  useEffect(
    () =>
      registerLeaveCheck(
        () => latest.current.check(),
        () => latest.current.preserve?.() ?? null,
      ),
    [latest],
  )
  useEffect(() => {
    if (!checks || !place) return
    return checks.onFlush(place, async () => {
      const { check, flush } = latest.current
      return flush ? flush() : !(await check())
    })
  }, [checks, place, latest])
}
