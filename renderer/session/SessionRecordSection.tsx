import { t } from '#shared/language/translate.ts'
import { logFailure } from '#shared/log.ts'
import { useRead } from '../ui/use-read.ts'
import { SessionRecordActions, type SessionRecordActionsProps } from './SessionRecordActions.tsx'
import './session.css'

export interface SessionRecordSectionProps {
  sessionId: string
  guard: SessionRecordActionsProps['guard']
  onBinned: (id: string) => void
}

/** The session record of a calendar event. Renders nothing if there is no finished session. */
export function SessionRecordSection({ sessionId, guard, onBinned }: SessionRecordSectionProps) {
  const { value: record, setValue: setRecord } = useRead(() => orvanel.sessions.get(sessionId), [sessionId], {
    tables: ['sessions'],
    onError: logFailure('reading a session record'),
  })

  if (record?.id !== sessionId || record.status !== 'completed') return null
  return (
    <section className="record" aria-label={t('sessionRecord.label')}>
      <h3>{t('sessionRecord.label')}</h3>
      <p className={record.log ? undefined : 'empty'}>{record.log || t('resumePanel.noLogWasWritten')}</p>
      <SessionRecordActions key={sessionId} {...{ sessionId, guard, onBinned }} onEdited={setRecord} />
    </section>
  )
}
