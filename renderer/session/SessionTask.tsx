import { useMemo } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import type { Session } from '#shared/records/session.ts'
import { formatElapsed } from '#shared/rhythm/labels.ts'
import { Notice } from '../ui/Notice.tsx'
import { useRead } from '../ui/use-read.ts'
import { useWrite } from '../ui/use-write.ts'
import { useElapsed } from './use-elapsed.ts'

interface SessionTaskProps {
  session: Session
  disabled?: boolean
  /** Receives the session as it is stored now. */
  onChanged: (session: Session) => void
}

/** For which task of the recorded vesk the time counts, if for one. */
export function SessionTask({ session, disabled = false, onChanged }: SessionTaskProps) {
  const { busy, error, write, fail } = useWrite()
  const tasks = useTasks(fail)
  const intervals = session.taskIntervals ?? []
  const last = intervals.at(-1)
  const timed = last?.stoppedAt === null ? last : null
  const vesk = session.groupId ? session.segments?.at(-1)?.workspaceId : session.workspaceId

  // A vesk can hold thousands of tasks, and the session is drawn every second.
  const options = useMemo(
    () =>
      (tasks ?? [])
        .filter(({ workspaceId }) => vesk && workspaceId === vesk)
        .map(({ id, title }) => (
          <option key={id} value={id}>
            {title}
          </option>
        )),
    [tasks, vesk],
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
      {error && <Notice wrong>{error}</Notice>}
    </>
  )
}

const TaskClock = ({ startedAt }: { startedAt: string }) => (
  <span className="count">{t('sessionTask.task', { elapsed: formatElapsed(useElapsed(startedAt)) })}</span>
)

/** The tasks that time can count for, of all vesks, read again whenever an item changes; null before the first answer. */
function useTasks(fail: (error: string) => void): Item[] | null {
  return useRead(() => orvanel.items.calendarTasks(), [], { tables: ['items'], onError: fail }).value
}
