import type { ConflictView } from '#shared/records/conflict.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { RoomHandle } from '../room/VeskRoom.tsx'
import type { Flush, RegisterFlush, RegisterImageLeave } from '../shell/checks.ts'
import type { RevealImage } from '../shell/requests.ts'

export interface VeskBoardProps {
  workspace: WorkspaceView
  /** The vesks that live; without `workspace` among them it counts as deleted. */
  workspaces: WorkspaceView[]
  room: RoomHandle
  /** Changes whenever items changed somewhere: a reason to read again. */
  itemRev: number
  openItemId: string | null
  /** While this vesk's session is shown here. */
  sessionStartedAt?: string
  /** A picture file of this vesk to open. */
  revealImage: RevealImage | null
  conflicts: ConflictView[]
  onOpenConflicts: () => void
  canUploadImages: boolean
  /** Whether the open item's editor can be left. */
  canLeaveItem: Flush
  onOpenItem: (id: string) => void
  onCloseItem: () => void
  onUnavailableItem: () => void
  /** Opens an item wherever it belongs. */
  onOpenRelatedItem: (id: string) => void
  onItemsChanged: () => void
  onResourcesChanged: () => Promise<unknown>
  onFlushReady: RegisterFlush
  onItemFlushReady: RegisterFlush
  onImageLeaveReady: RegisterImageLeave
}

/** The cards of a vesk. */
export const VeskBoard = (_: VeskBoardProps) => null
