/** The state of the sync between the user's devices. */
export interface SyncStatus {
  configured: boolean
  connected: boolean
  hasSynced: boolean
  lastSyncedAt: string | null
  uploading: boolean
  downloading: boolean
  pendingUploads: number
  openConflicts: number
  rejectedUploads: number
  alreadyAppliedUploads: number
  lastError: string | null
}

/** A profile that doesn't sync. */
export const NO_SYNC: SyncStatus = {
  configured: false,
  connected: false,
  hasSynced: false,
  lastSyncedAt: null,
  uploading: false,
  downloading: false,
  pendingUploads: 0,
  openConflicts: 0,
  rejectedUploads: 0,
  alreadyAppliedUploads: 0,
  lastError: null,
}
