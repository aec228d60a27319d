import { createPortal } from 'react-dom'
import type { AllocationEdit, Session } from '#shared/records/session.ts'
import type { OpenResult, WorkspaceView } from '#shared/records/workspace.ts'
import type { SessionMode } from '../shell/requests.ts'

export interface SessionViewProps {
  session: Session
  mode: SessionMode
  workspaces: WorkspaceView[]
  /** The session's own vesk; a group session has none. */
  workspace?: WorkspaceView
  /** What became of the resources that opened with the session. */
  openResults: OpenResult[]
  /** Why the other apps couldn't be hidden. */
  shadeError: string | null
  /** Why the session couldn't be given the first vesk that was opened. */
  targetError: string | null
  /** Changes whenever items changed somewhere: a reason to read the suggestions for the log again. */
  itemRev: number
  /** Where the view draws itself; null while that place isn't there yet. */
  target?: HTMLElement | null
  /** Leads back to the session's page; absent while it is shown. */
  onReturn?: () => void
  onSessionChanged: () => void
  /** Opens the settings on the rhythms, on a new one when `create` is true. */
  onManageRhythms: (create: boolean) => void
  onContinue: () => void
  onCancelStop: () => void
  onBeginStop: () => void
  /** True once the session has ended; a refusal is thrown. */
  onStop: (log: string, edit?: AllocationEdit) => Promise<boolean>
  onDiscard: (log?: string) => Promise<boolean>
}

/** The running session: its clock and its end. */
export const SessionView = ({ session, target }: SessionViewProps) =>
  target && createPortal(<span>{session.workspaceName}</span>, target)
