import { useEffect, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Session } from '#shared/records/session.ts'
import { SessionRecordActions } from './SessionRecordActions.tsx'
import './session.css'

export interface SessionRecordSectionProps {
  sessionId: string
  onBinned: (id: string) => void
}

/** The record behind a calendar event that stands for a session; nothing while there is no finished one. */
export function SessionRecordSection({ sessionId, onBinned }: SessionRecordSectionProps) {
  const [record, setRecord] = useState<Session | null>(null)
  useEffect(() => {
    let newest = 0
    const read = () => {
      const turn = ++newest
      // What is shown stays right until the next notice; a failure has nothing to add.
      orvanel.sessions.get(sessionId).then(
        found => turn === newest && setRecord(found),
        () => {},
      )
    }
    read()
    const stop = orvanel.data.onChanged(({ tables }) => {
      if (tables.includes('sessions')) read()
    })
    return () => {
      newest = -1
      stop()
    }
  }, [sessionId])

  if (record?.id !== sessionId || record.status !== 'completed') return null
  return (
    <section className="record" aria-label={t('sessionRecord.label')}>
      <h3>{t('sessionRecord.label')}</h3>
      <p className={record.log ? undefined : 'empty'}>{record.log || t('resumePanel.noLogWasWritten')}</p>
      <SessionRecordActions key={sessionId} sessionId={sessionId} onBinned={onBinned} onEdited={setRecord} />
    </section>
  )
}
