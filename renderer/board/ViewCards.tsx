import { ItemsView, type ItemsViewProps } from '../items/ItemsView.tsx'
import { useBoard, useBoardScene, useBoardState } from './board-context.ts'
import { byId } from './by-id.ts'

export function TaskViewCard({ id }: { id: string }) {
  const saved = useBoardState(useBoard().model, ({ taskViews }) => byId(taskViews, id))
  return saved && <ViewCard name={saved.name} kind="task" view={saved.config} />
}

export function NoteViewCard({ id }: { id: string }) {
  const saved = useBoardState(useBoard().model, ({ noteViews }) => byId(noteViews, id))
  return saved && <ViewCard name={saved.name} kind="note" noteView={saved.config} />
}

type ViewCardProps = { name: string } & Pick<ItemsViewProps, 'kind' | 'view' | 'noteView'>

/** A saved view, limited to the board's vesk. */
function ViewCard({ name, ...view }: ViewCardProps) {
  const { model, workspace } = useBoard()
  const { workspaces, itemRev, openItemId } = useBoardScene()
  return (
    <>
      <header>
        <h2 className="cut">{name}</h2>
      </header>
      <ItemsView
        embedded
        workspaceScope={workspace.id}
        {...view}
        workspaces={workspaces}
        itemRev={itemRev}
        openItemId={openItemId}
        onOpenItem={model.openFromView}
      />
    </>
  )
}
