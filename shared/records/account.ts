export interface AccountUser {
  id: string
  email?: string
  name?: string
}

/** How this device stands with the account, as the windows see it. */
export interface AccountStatus {
  /** The last two: the account's record, or its profile, couldn't be opened. */
  state:
    | 'signed-out'
    | 'signed-in'
    | 'needs-login'
    | 'deleting'
    | 'deleted'
    | 'storage-error'
    | 'profile-error'
  phase: 'idle' | 'preparing' | 'authorizing' | 'deleting' | 'restarting'
  user: AccountUser | null
  /** The build knows where to sign in. */
  configured: boolean
  /** What the last attempt failed of. */
  error?: string
  /** With `deleting`: signing out is still possible. */
  deletionRecoverable?: boolean
  /** The build knows the server that deletes accounts. */
  deletionEnabled: boolean
}
