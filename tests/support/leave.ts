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
