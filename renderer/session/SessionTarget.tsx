import { recordingLabel, type Session } from '#shared/records/session.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'

export interface SessionTargetProps {
  session: Session
  workspaces: WorkspaceView[]
  disabled?: boolean
  /** Shown while the picker has nothing of its own to say. */
  externalError?: string | null
  /** Gets the session as it is recorded now. */
  onChanged: (session: Session) => void
}

/** For which vesk of a group the running session's time counts. */
export const SessionTarget = ({ session }: SessionTargetProps) => (
  <span className="cut">{recordingLabel(session)}</span>
)
