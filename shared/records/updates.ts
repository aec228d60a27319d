export interface UpdateState {
  status: 'disabled' | 'idle' | 'checking' | 'current' | 'downloading' | 'ready' | 'installing' | 'error'
  /** The running version. */
  version: string
  /** The session that an update interrupted and this launch continues. */
  resumedSessionId?: string
  nextVersion?: string
  /** Of the download. */
  percent?: number
}
