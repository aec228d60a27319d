import type { ReactNode } from 'react'
import type { Group } from '#shared/records/group.ts'
import type { Session } from '#shared/records/session.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { RegisterFlush } from '../shell/checks.ts'

export interface GroupPageProps {
  group: Group
  groups: Group[]
  workspaces: WorkspaceView[]
  /** The running session when it belongs to this group. */
  session: Session | null
  /** The group was deleted while its page is shown. */
  removed: boolean
  canStart: boolean
  /** Its failure is shown here. */
  onStart: () => Promise<void>
  /** Stands in the place of the start button while this group's session runs. */
  sessionControls?: ReactNode
  /** Offers to undo what just went to the trash. */
  trashNotice: ReactNode
  onFlushReady: RegisterFlush
  onChanged: () => Promise<unknown>
  onDeleted: () => void
  /** Opens a vesk of the group. */
  onSelect: (id: string) => void
}

/** A group: the vesks that belong together. */
export const GroupPage = ({ group, sessionControls, trashNotice }: GroupPageProps) => (
  <>
    <header className="head">
      <h1 className="grow">{group.name}</h1>
      {sessionControls}
    </header>
    {trashNotice}
  </>
)
