import type { AccountStatus } from '#shared/records/account.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import { SignIn } from '../entry/SignIn.tsx'

export interface AccountControlProps {
  status: AccountStatus
  /** None on the entry screen, where nothing has been loaded. */
  sync: SyncStatus | null
}

/** What can be done with the account. */
export const AccountControl = (_: AccountControlProps) => <SignIn />
