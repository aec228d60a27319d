import type { AccountStatus } from '#shared/records/account.ts'

/** Whether the account's data can be shown. */
export const isReady = ({ state, phase }: AccountStatus): boolean =>
  (state === 'signed-in' || state === 'needs-login') && phase !== 'restarting'
