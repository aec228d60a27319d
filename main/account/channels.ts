import { runs } from '#main/ipc/channel.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { AccountStatus, AdoptionResult, AdoptionState } from '#shared/records/account.ts'

/** What windows can ask of the account, signed in or not. */
export interface AccountFacade {
  status(): AccountStatus
  signIn(): Promise<void>
  cancelSignIn(): Promise<void>
  signOut(): Promise<void>
  deleteAccount(confirmation: string): Promise<void>
  /** Repeats the last leave (a close, a quit or a change of account) that a window's question has stopped. */
  leaveAgain(): Promise<void>
  exportData(): Promise<ExportResult>
  adoption(): Promise<AdoptionState>
  adopt(): Promise<AdoptionResult>
}

export interface ExportResult {
  /** The written file; null when the user cancelled. */
  path: string | null
  hasSynced: boolean
  pendingUploads: number
}

export const accountChannels = (account: AccountFacade) => ({
  account: {
    status: runs(() => account.status(), { whileLeaving: true }),
    signIn: runs(() => account.signIn()),
    cancelSignIn: runs(() => account.cancelSignIn(), { whileLeaving: true }),
    signOut: runs(() => account.signOut()),
    exportData: runs(() => account.exportData()),
    deleteAccount: runs((confirmation: string) => {
      if (typeof confirmation !== 'string') throw refusal('couldNotVerifyTheAccountDeletionRequest')
      return account.deleteAccount(confirmation)
    }),
    leaveAgain: runs(() => account.leaveAgain()),
    adoption: runs(() => account.adoption()),
    adopt: runs(() => account.adopt(), { foreground: true }),
  },
})
