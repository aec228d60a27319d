import type { AccountManager } from '#main/account/account-manager.ts'
import type { AccountFacade } from '#main/account/channels.ts'
import type { Services } from '#main/profile/services.ts'
import { unfilled } from '#main/unfilled.ts'
import type { AppWindows } from '#main/windows/app-windows.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { Departure } from './departure.ts'

export interface AccountFacadeDeps {
  account: AccountManager
  services: Services | null
  departure: Departure
  windows: AppWindows
  status(): AccountStatus
}

/** The account as the windows may use it. */
export function accountFacade({ account, status }: AccountFacadeDeps): AccountFacade {
  return {
    status,
    signIn: () => account.signIn(),
    cancelSignIn: async () => account.cancelSignIn(),
    signOut: () => account.signOut(),
    deleteAccount: confirmation => account.deleteAccount(confirmation),
    exportData: async () => unfilled(),
    adoption: async () => unfilled(),
    adopt: async () => unfilled(),
  }
}
