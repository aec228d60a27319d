import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { AccountStatus } from '#shared/records/account.ts'

/** The error of a read while the windows are being left. */
export const REFUSED = new Error('계정 전환 중입니다')

/** Replaces the window API by one that reports changes of the account. Returns the function that ends a leave. */
export function duringLeave(): () => void {
  const listeners = new Set<(account: Pick<AccountStatus, 'phase'>) => void>()
  const onChanged = (listener: (account: Pick<AccountStatus, 'phase'>) => void) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }
  Object.assign(globalThis, { orvanel: { account: { onChanged } } })
  return () => {
    for (const listener of [...listeners]) listener({ phase: 'idle' })
  }
}

/**
 * Waits until a refused leave is over. A window shows its reason a moment earlier, while the app still waits for the
 * answers of the others.
 */
export const leaveOver = (page: Page) =>
  expect.poll(() => page.evaluate(() => orvanel.groups.list().then(() => true, String))).toBe(true)
