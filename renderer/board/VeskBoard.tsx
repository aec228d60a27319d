import type { ConflictView } from '#shared/records/conflict.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { ItemDetail } from '../detail/ItemDetail.tsx'
import { ItemsPage } from '../items/ItemsPage.tsx'
import type { RoomHandle } from '../room/VeskRoom.tsx'
import type { Flush, RegisterFlush, RegisterImageLeave } from '../shell/checks.ts'
import type { RevealImage } from '../shell/requests.ts'
import { DEFAULT_NOTE_VIEW } from '../view/note-view.ts'
import { DEFAULT_TASK_VIEW } from '../view/task-view.ts'
import './board.css'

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

/** What belongs to a vesk: its tasks and its notes, with the open one over them. */
export function VeskBoard(props: VeskBoardProps) {
  const { workspace, workspaces, itemRev, openItemId, onItemsChanged } = props
  const lists = {
    workspaces,
    itemRev,
    openItemId,
    embedded: true,
    workspaceScope: workspace.id,
    onOpenItem: props.onOpenItem,
    onEdited: onItemsChanged,
  }
  return (
    <>
      <div className="vesk-lists">
        <ItemsPage {...lists} kind="task" view={DEFAULT_TASK_VIEW} />
        <ItemsPage {...lists} kind="note" noteView={DEFAULT_NOTE_VIEW} />
      </div>
      {openItemId && (
        <aside className="detail">
          <ItemDetail
            key={openItemId}
            itemId={openItemId}
            workspaces={workspaces}
            rev={itemRev}
            conflict={props.conflicts.find(({ rowId }) => rowId === openItemId) ?? null}
            onOpenConflicts={props.onOpenConflicts}
            onChanged={onItemsChanged}
            onClose={props.onCloseItem}
            onUnavailable={props.onUnavailableItem}
            onOpenItem={props.onOpenRelatedItem}
            onFlushReady={props.onItemFlushReady}
          />
        </aside>
      )}
    </>
  )
}
