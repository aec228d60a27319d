import { t } from '#shared/language/translate.ts'
import type { TaskWorkEntry } from '#shared/records/session.ts'
import { formatElapsed } from '#shared/rhythm/labels.ts'
import { Notice } from '../ui/Notice.tsx'
import { useRead } from '../ui/use-read.ts'
import { when } from '../view/days.ts'

interface TaskWorkHistoryProps {
  itemId: string
  showEmpty: boolean
}

/** The sessions in which the user worked on a task, with their total length. */
export function TaskWorkHistory({ itemId, showEmpty }: TaskWorkHistoryProps) {
  const { value, error } = useRead(() => orvanel.sessions.taskWork(itemId), [itemId], {
    tables: ['sessions'],
  })
  const rows = value ?? []
  if (!showEmpty && rows.length === 0 && !error) return null

  const total = rows.reduce(
    (sum, row) => (row.status === 'completed' ? sum + Math.max(0, length(row) ?? 0) : sum),
    0,
  )
  return (
    <section className="sub" aria-label={t('taskWorkHistory.taskWorkHistory')}>
      <header>
        <h2 title={t('taskWorkHistory.taskTimeFromCompletedSessionsIncludedInTotalSession')}>
          {t('taskWorkHistory.workHistory')} <span className="count">{formatElapsed(total)}</span>
        </h2>
      </header>
      {error ? (
        <Notice wrong>{error}</Notice>
      ) : rows.length === 0 ? (
        <p className="empty">{t('taskWorkHistory.noTaskTimeRecordedYet')}</p>
      ) : (
        <ul>
          {rows.map(row => {
            const ms = length(row)
            return (
              <li key={`${row.sessionId} ${row.startedAt}`}>
                <time dateTime={row.startedAt}>{when(row.startedAt)}</time>
                <span className="worked">
                  {ms === null ? t('common.recording') : formatElapsed(ms)} · {row.sessionName}
                  {ms !== null && row.status === 'active' && t('taskWorkHistory.sessionInProgress')}
                </span>
              </li>
            )
          })}
        </ul>
      )}
    </section>
  )
}

/** The length in milliseconds; null while the work is in progress. */
const length = ({ startedAt, stoppedAt }: TaskWorkEntry): number | null =>
  stoppedAt === null ? null : Date.parse(stoppedAt) - Date.parse(startedAt)
