import type { ReactNode } from 'react'
import type { CalendarStatus } from '#shared/records/calendar.ts'
import type { ConflictView } from '#shared/records/conflict.ts'
import type { OpenResult, WorkspaceView } from '#shared/records/workspace.ts'
import type { RegisterFlush } from '../shell/checks.ts'

type AddResource = typeof orvanel.workspaces.addResource
type BindResource = typeof orvanel.workspaces.bindResource

export interface VeskPageProps {
  workspace: WorkspaceView
  /** The vesk was deleted while its page is shown. */
  removed: boolean
  calendarStatus: CalendarStatus | null
  canStart: boolean
  starting: boolean
  /** Its failure is shown here. */
  onStart: () => Promise<void>
  /** Stands in the place of the start button while this vesk's session runs. */
  sessionControls?: ReactNode
  /** Offers to undo what just went to the trash. */
  trashNotice: ReactNode
  /** A session on this vesk that another device runs. */
  activeElsewhere: { startedAt: string } | null
  conflict: ConflictView | null
  onOpenConflicts: () => void
  backgroundButton: ReactNode
  onRename: (name: string) => Promise<void>
  onDelete: () => Promise<void>
  onAddResource: (resource: Parameters<AddResource>[1]) => Promise<void>
  onRemoveResource: (id: string) => Promise<void>
  onSetResourceArgs: (id: string, args: string) => Promise<void>
  onSetResourceOpenOnStart: (id: string, on: boolean) => Promise<void>
  onBindResource: (id: string, localTarget: Parameters<BindResource>[2]) => Promise<void>
  /** What became of resources that were opened by hand. */
  onResourceOpened: (results: OpenResult[]) => void
  onPlanChanged: () => void
  onSettingsChanged: () => void
  onFlushReady: RegisterFlush
  children: ReactNode
}

/** A vesk: its name, its settings and the way into a session, above its board. */
export const VeskPage = ({ workspace, sessionControls, trashNotice, children }: VeskPageProps) => (
  <>
    <header className="head">
      <h1 className="grow">{workspace.name}</h1>
      {sessionControls}
    </header>
    {trashNotice}
    {children}
  </>
)
