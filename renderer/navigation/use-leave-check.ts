import { useContext, useEffect } from 'react'
import { type LeaveCheck, registerLeaveCheck } from '../drafts/leave.ts'
import { useLatest } from '../ui/use-latest.ts'
import { ChecksContext, type Flush, type Place } from './checks.ts'

interface LeaveOptions {
  /** The screen's place. If given, the check also runs before the main window navigates. */
  place?: Place | undefined
  /** Runs before a navigation instead of `check`. */
  flush?: Flush
  /** Runs before an export instead of `check`. If omitted, the screen never refuses an export. */
  preserve?: LeaveCheck
}

/**
 * Lets a screen with unsaved input refuse to be left. `check` runs before the window closes or the account changes,
 * and with a `place` before a navigation too. It saves what it can and returns null, or returns the reason to stay.
 * The callbacks may be new on every render.
 *
 * A check that keeps refusing locks the user in. So:
 * - It may wait for writes, but never for a read or for the user, whose answer starts a new leave.
 * - The unsaved input that it refuses for is visible, or the check scrolls to it.
 * - Input for a record that was deleted elsewhere doesn't refuse, and stays as a draft.
 */
export function useLeaveCheck(check: LeaveCheck, { place, flush, preserve }: LeaveOptions = {}): void {
  const checks = useContext(ChecksContext)
  const latest = useLatest({ check, flush, preserve })
  useEffect(
    () =>
      registerLeaveCheck(
        closing => latest.current.check(closing),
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
