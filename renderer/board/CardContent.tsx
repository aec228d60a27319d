import type { VeskCard } from '#shared/records/vesk-card.ts'
import { ItemsView } from '../items/ItemsView.tsx'
import { useBoard, useBoardScene, useBoardState } from './board-context.ts'
import { byId } from './by-id.ts'
import { NoteCard } from './NoteCard.tsx'
import { CloudPictureCard, FilePictureCard } from './pictures/PictureCards.tsx'
import { TaskList } from './TaskList.tsx'

interface CardContentProps {
  card: VeskCard
  openItemId: string | null
  editing: boolean
}

/** The content of a card. Renders nothing until the board has read it. */
export function CardContent({ card, openItemId, editing }: CardContentProps) {
  const { kind, refId } = card
  if (kind === 'tasks' || kind === 'section') return <TaskList {...{ card, openItemId, editing }} />
  if (kind === 'note') return <NoteCard id={refId!} editing={editing} />
  if (kind === 'image') return <CloudPictureCard id={refId!} />
  if (kind === 'file') return <FilePictureCard id={refId!} />
  return <ViewCard kind={kind} id={refId!} />
}

/** A saved view of tasks or notes, limited to this vesk. */
function ViewCard({ kind, id }: { kind: 'task_view' | 'note_view'; id: string }) {
  const { model, workspace } = useBoard()
  const { workspaces, itemRev, openItemId } = useBoardScene()
  const taskView = useBoardState(model, state =>
    kind === 'task_view' ? byId(state.taskViews, id) : undefined,
  )
  const noteView = useBoardState(model, state =>
    kind === 'note_view' ? byId(state.noteViews, id) : undefined,
  )
  const saved = taskView ?? noteView
  if (!saved) return null
  return (
    <>
      <header>
        <h2 className="cut">{saved.name}</h2>
      </header>
      <ItemsView
        embedded
        workspaceScope={workspace.id}
        kind={taskView ? 'task' : 'note'}
        {...(taskView && { view: taskView.config })}
        {...(noteView && { noteView: noteView.config })}
        workspaces={workspaces}
        itemRev={itemRev}
        openItemId={openItemId}
        onOpenItem={model.openFromView}
        onEdited={() => model.host.onItemsChanged()}
      />
    </>
  )
}
