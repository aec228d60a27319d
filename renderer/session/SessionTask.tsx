import { useMemo } from 'react'
import { t } from '#shared/language/translate.ts'
import type { TaskTitle } from '#shared/records/item-list.ts'
import type { Session } from '#shared/records/session.ts'
import { formatElapsed } from '#shared/rhythm/labels.ts'
import { Notice } from '../ui/Notice.tsx'
import { useRead } from '../ui/use-read.ts'
import { useWrite } from '../ui/use-write.ts'
import { useElapsed } from './clock.tsx'

interface SessionTaskProps {
  session: Session
  disabled?: boolean
  /** Receives the session as it was stored. */
  onChanged: (session: Session) => void
}

/** Chooses the task for which the session's time is recorded, if any. */
export function SessionTask({ session, disabled = false, onChanged }: SessionTaskProps) {
  const { busy, error, write } = useWrite()
  const intervals = session.taskIntervals ?? []
  const last = intervals.at(-1)
  const timed = last?.stoppedAt === null ? last : null
  const vesk = session.groupId ? session.segments?.at(-1)?.workspaceId : session.workspaceId
  const { tasks, error: readError } = useTasks(vesk)
  const shownError = error || readError

  // Memoised, since a vesk can have thousands of tasks and this renders for each letter of the session's log.
  const options = useMemo(
    () =>
      (tasks ?? []).map(({ id, title }) => (
        <option key={id} value={id}>
          {title || t('common.untitled')}
        </option>
      )),
    [tasks],
  )

  const choose = (id: string) =>
    write(async () => {
      try {
        onChanged(await orvanel.sessions.recordTask(session.id, id || null, intervals))
      } catch (failure) {
        const active = await orvanel.sessions.active().catch(() => null)
        if (active?.id === session.id) onChanged(active)
        throw failure
      }
    })

  return (
    <>
      <select
        className="pick bare"
        aria-label={t('sessionTask.taskToTrack')}
        title={timed ? undefined : t('sessionTask.theVeskSessionContinues')}
        value={timed?.itemId ?? ''}
        disabled={disabled || busy || session.status !== 'active'}
        onChange={({ target }) => choose(target.value)}
      >
        <option value="">{t(timed ? 'sessionTask.pauseTaskTimer' : 'sessionTask.chooseTask')}</option>
        {timed && !options.some(({ key }) => key === timed.itemId) && (
          <option value={timed.itemId} disabled>
            {timed.title}
            {tasks && t('sessionTask.previousTask')}
          </option>
        )}
        {options}
      </select>
      {timed && <TaskClock startedAt={timed.startedAt} />}
      {shownError && <Notice wrong>{shownError}</Notice>}
    </>
  )
}

const TaskClock = ({ startedAt }: { startedAt: string }) => (
  <span className="count">{t('sessionTask.task', { elapsed: formatElapsed(useElapsed(startedAt)) })}</span>
)

/** The vesk's tasks for which time can be recorded; null before the first read. */
function useTasks(vesk: string | null | undefined): { tasks: TaskTitle[] | null; error: string } {
  const read = async () => ({ vesk, tasks: vesk ? await orvanel.items.taskTitles(vesk) : [] })
  const { value, error } = useRead(read, [vesk], { tables: ['items'] })
  return { tasks: value && value.vesk === vesk ? value.tasks : null, error }
}
