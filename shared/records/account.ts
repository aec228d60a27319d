/** What the windows see of the account; `profile-error` comes from a launch that couldn't open its profile. */
export interface AccountStatus {
  state:
    | 'signed-out'
    | 'signed-in'
    | 'needs-login'
    | 'deleting'
    | 'deleted'
    | 'storage-error'
    | 'profile-error'
  user: AccountUser | null
  /** Whether this build has a back end to sign in to. */
  configured: boolean
  phase: 'idle' | 'preparing' | 'authorizing' | 'deleting' | 'restarting'
  error?: string
  /** The server no longer knows the deletion: the user can sign out to use the device again. */
  deletionRecoverable?: true
  deletionEnabled: boolean
}

export interface AccountUser {
  id: string
  email: string | null
  name?: string
}

/** Data from before the first sign-in that the account could take over. */
export interface AdoptionState {
  offer: { workspaces: number; items: number; sessions: number } | null
  /** The day (YYYY-MM-DD) of the newest adoption. */
  adoptedAt: string | null
}

export interface AdoptionResult {
  /** Rows gained, by table. */
  moved: Record<string, number>
  skipped: number
  backup: string
}
