import { useEffect } from 'react'
import { type LeaveCheck, registerLeaveCheck } from '../drafts/leave.ts'
import { useLatest } from '../ui/use-latest.ts'
import type { Flush, RegisterFlush } from './checks.ts'

interface LeaveOptions {
  /** The screen's prop of this name. With it, the screen is also asked before the main window navigates. */
  onFlushReady?: RegisterFlush
  /** Asked before a navigation in place of `check`, where the two differ. */
  flush?: Flush
  /** Asked before an export in place of `check`. Without it the screen doesn't hold up an export. */
  preserve?: LeaveCheck
}

/**
 * Lets a screen with unsaved input refuse to be left. `check` runs before the window closes or the account changes,
 * and with `onFlushReady` before a navigation too. It saves what it can and returns null, or shows and returns the
 * reason to stay. The callbacks may be new on every render.
 */
export function useLeaveCheck(check: LeaveCheck, { onFlushReady, flush, preserve }: LeaveOptions = {}): void {
  const latest = useLatest({ check, flush, preserve })
  useEffect(
    () =>
      registerLeaveCheck(
        () => latest.current.check(),
        () => latest.current.preserve?.() ?? null,
      ),
    [latest],
  )
  useEffect(
    () =>
      onFlushReady?.(async () => {
        const { check, flush } = latest.current
        return flush ? flush() : !(await check())
      }),
    [onFlushReady, latest],
  )
}
