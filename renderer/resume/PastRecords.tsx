import { useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { ResumeSession } from '#shared/records/ai.ts'
import { SessionRecordActions } from '../session/SessionRecordActions.tsx'
import { TrashUndo } from '../ui/TrashUndo.tsx'
import { useRefocus } from '../ui/use-refocus.ts'
import { timeLabel } from './labels.tsx'
import { Materials } from './Materials.tsx'

interface PastRecordsProps {
  sessions: ResumeSession[]
  onOpenSource: (materialId: string) => void
  /** Called when a record was changed here, since only other windows get a `data:changed` event for that. */
  onChanged: () => Promise<void>
  /** Called when editing of a record's log begins or ends. */
  onEditing: (record: ResumeSession, editing: boolean) => void
  /** Called when an unsaved log refuses a leave, and must be shown. */
  onLeaveRefused: () => void
}

/** The vesk's last sessions, with their logs and recorded materials. */
export function PastRecords({
  sessions,
  onOpenSource,
  onChanged,
  onEditing,
  onLeaveRefused,
}: PastRecordsProps) {
  const [binned, setBinned] = useState<string | null>(null)
  const root = useRef<HTMLDivElement>(null)
  const refocus = useRefocus()

  async function reloadAndFocusFirst() {
    await onChanged()
    refocus(() => root.current?.querySelector('button'))
  }

  return (
    <div ref={root}>
      {binned && (
        <TrashUndo
          key={binned}
          restore={() => orvanel.sessions.restore(binned)}
          onDone={restored => {
            setBinned(null)
            if (restored) reloadAndFocusFirst()
          }}
        />
      )}
      {sessions.length === 0 && <p className="empty">{t('resumePanel.noCompletedRecordsInThisVeskYet')}</p>}
      <ul className="resume-entries">
        {sessions.map(session => (
          <li key={session.id} className="resume-record">
            <h3>
              <time dateTime={session.startedAt}>{timeLabel(session.startedAt)} –</time>{' '}
              <time dateTime={session.stoppedAt}>{timeLabel(session.stoppedAt)}</time>
            </h3>
            <div>
              <Log session={session} />
              <SessionRecordActions
                sessionId={session.id}
                onEdited={onChanged}
                onEditing={editing => onEditing(session, editing)}
                onLeaveRefused={onLeaveRefused}
                onBinned={id => {
                  setBinned(id)
                  reloadAndFocusFirst()
                }}
              />
              <Materials session={session} onOpen={onOpenSource} />
            </div>
          </li>
        ))}
      </ul>
    </div>
  )
}

const Log = ({ session: { group, name, log, truncated } }: { session: ResumeSession }) => (
  <>
    {group && <p className="sum">{t('resumePanel.thisRecordCoversTheWholeGroupNotOnlyThis', { name })}</p>}
    <p className={log ? 'resume-log' : 'resume-log empty'}>{log || t('resumePanel.noLogWasWritten')}</p>
    {truncated && <p className="sum">{t('resumePanel.onlyTheBeginningOfThisLongRecordIsShown')}</p>}
  </>
)
