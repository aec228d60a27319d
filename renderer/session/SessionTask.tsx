import type { Session } from '#shared/records/session.ts'

export interface SessionTaskProps {
  session: Session
  disabled?: boolean
  /** Gets the session as it is recorded now. */
  onChanged: (session: Session) => void
}

/** For which task the running session's time counts. */
export const SessionTask = (_: SessionTaskProps) => null
