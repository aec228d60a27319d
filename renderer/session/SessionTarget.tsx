import { t } from '#shared/language/translate.ts'
import { recordingLabel, type Session } from '#shared/records/session.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import { Notice } from '../ui/Notice.tsx'
import { useWrite } from '../ui/use-write.ts'

interface SessionTargetProps {
  session: Session
  workspaces: readonly Workspace[]
  disabled?: boolean
  /** Shown unless this component has an error of its own. */
  externalError?: string | null
  /** Receives the session as it was stored. */
  onChanged: (session: Session) => void
}

/** Chooses the vesk for which a group session's time is recorded. For a vesk's session, shows only its name. */
export function SessionTarget({
  session,
  workspaces,
  disabled = false,
  externalError,
  onChanged,
}: SessionTargetProps) {
  const { busy, error, write } = useWrite()
  const label = recordingLabel(session)
  if (!session.groupId) return <span className="session-name cut">{label}</span>

  const current = session.segments?.at(-1)
  const members = workspaces.filter(({ groupId }) => groupId === session.groupId)
  const left = current?.workspaceId && !members.some(({ id }) => id === current.workspaceId)
  const choose = (id: string) =>
    write(async () => onChanged(await orvanel.sessions.allocate(session.id, id || null)))
  const shownError = error || externalError

  return (
    <>
      <select
        className="pick bare"
        aria-label={t('sessionTarget.veskToTrack')}
        title={t('sessionTarget.trackingTheGroupSessionContinues', { target: label })}
        value={current?.workspaceId ?? ''}
        disabled={disabled || busy}
        onChange={({ target }) => choose(target.value)}
      >
        <option value="">{t('sessionTarget.wholeGroup', { group: session.workspaceName })}</option>
        {left && (
          <option value={current.workspaceId!} disabled>
            {current.workspaceName}
            {t('sessionTarget.previousVesk')}
          </option>
        )}
        {members.map(({ id, name }) => (
          <option key={id} value={id}>
            {id === current?.workspaceId ? current.workspaceName : name}
          </option>
        ))}
      </select>
      {shownError && <Notice wrong>{shownError}</Notice>}
    </>
  )
}
