import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '#shared/language/translate.ts'
import { logFailure } from '#shared/log.ts'
import type { Session } from '#shared/records/session.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { useLeaveCheck } from '../navigation/use-leave-check.ts'
import { type EditorGuard, useEditorGuard, useGuardAnswer } from '../ui/editor-guard.ts'
import { canBeSeen } from '../ui/focus.ts'
import { failureText } from '../ui/ipc-error.ts'
import { LineEditor } from '../ui/LineEditor.tsx'
import { Notice } from '../ui/Notice.tsx'
import { rendered } from '../ui/rendered.ts'
import { useLatest } from '../ui/use-latest.ts'
import { useRead } from '../ui/use-read.ts'
import { useWrite } from '../ui/use-write.ts'

export interface SessionRecordActionsProps {
  sessionId: string
  /** Called when the record was moved to the trash. The caller offers Undo. */
  onBinned: (id: string) => void
  /** Shows the new log. The field stays until this is done. */
  onEdited?: (record: Session) => unknown
  /** Called when editing the log starts or ends. Meanwhile the caller must keep this component mounted. */
  onEditing?: (editing: boolean) => void
  /** Called when an unsaved log refuses a leave. A caller that hides the actions must show them. */
  onLeaveRefused?: () => void
  /** Asked by a caller that is about to remove these actions without a leave. */
  guard?: EditorGuard
}

/** The actions for a finished session's record: edit its log, or delete it. */
export function SessionRecordActions({
  sessionId,
  onBinned,
  onEdited,
  onEditing,
  onLeaveRefused,
  guard,
}: SessionRecordActionsProps) {
  const { busy, error, write, fail, clearError } = useWrite()
  /** `seen` is the log from which the edit started. */
  const [editing, setEditing] = useState<{ seen: string; value: string; elsewhere?: string } | null>(null)
  const root = useRef<HTMLDivElement>(null)
  const unsaved = editing !== null && editing.value.trim() !== editing.seen
  const clearDraft = useLocalDraft(
    t('drafts.sessionRecord'),
    unsaved ? { sessionId, log: editing.value } : null,
  )

  const isEditing = editing !== null
  const tell = useEffectEvent((editing: boolean) => onEditing?.(editing))
  useEffect(() => {
    if (!isEditing) return
    tell(true)
    return () => tell(false)
  }, [isEditing])

  const { value: exists } = useRead(
    async () => (await orvanel.sessions.get(sessionId))?.status === 'completed',
    [sessionId],
    { tables: ['sessions'], enabled: isEditing, onError: logFailure('reading a session record') },
  )
  /** The record was deleted elsewhere. What was typed is kept as a draft. */
  const gone = isEditing && exists === false
  const refuses = useLatest(unsaved && !gone)
  /** The save in progress. Resolves to its error, or to an empty text. */
  const saving = useRef<Promise<string>>(null)
  async function check(): Promise<string | null> {
    const failure = await saving.current
    await rendered()
    if (!refuses.current) return null
    return refuse(failure || t('sessionRecord.unsaved'))
  }
  function refuse(reason: string): string | null {
    flushSync(() => {
      fail(reason)
      onLeaveRefused?.()
    })
    // While an open item covers the page, nobody would see why. What was typed stays as a draft.
    if (!root.current || !canBeSeen(root.current)) return null
    root.current.scrollIntoView({ block: 'nearest' })
    return reason
  }
  useLeaveCheck(check, { place: 'page' })

  const unasked = useEditorGuard()
  useGuardAnswer(guard ?? unasked, () => {
    // A log that is being saved needn't be waited for.
    if (saving.current || !refuses.current) return true
    return refuse(t('sessionRecord.unsaved')) === null
  })

  const edit = () =>
    write(async () => {
      const record = await orvanel.sessions.get(sessionId)
      if (record?.status !== 'completed') throw new Error(t('sessionRecord.gone'))
      const seen = record.log ?? ''
      setEditing({ seen, value: seen })
    })

  async function store({ seen, value }: { seen: string; value: string }): Promise<Session> {
    const record = await orvanel.sessions.editLog(sessionId, value, seen).catch(async failure => {
      // Show the stored log. The next attempt will then replace it.
      const now = (await orvanel.sessions.get(sessionId))?.log ?? ''
      if (now !== seen) setEditing({ value, seen: now, elsewhere: now })
      throw failure
    })
    // Nothing is unsaved any more, so the page can be left.
    setEditing({ seen: record.log ?? '', value: record.log ?? '' })
    return record
  }

  const save = () =>
    write(async () => {
      if (!editing) return
      const stored = store(editing)
      saving.current = stored.then(() => '', failureText)
      const record = await stored.finally(() => {
        saving.current = null
      })
      await onEdited?.(record)
      setEditing(null)
      await clearDraft()
    })

  const moveToTrash = () =>
    write(async () => {
      await orvanel.sessions.trash(sessionId)
      onBinned(sessionId)
    })

  function cancel() {
    setEditing(null)
    clearError()
  }

  return (
    <div className="record-acts" ref={root}>
      {editing ? (
        <>
          <LineEditor
            label={t('sessionRecord.field')}
            placeholder={t('common.inOneLine')}
            autoFocus
            readOnly={busy}
            value={editing.value}
            onChange={value => setEditing({ ...editing, value })}
            onSubmit={save}
            onCancel={cancel}
          />
          {editing.elsewhere !== undefined && (
            <p className="hint">
              {t('common.now')}: {editing.elsewhere || t('common.empty')}
            </p>
          )}
          <button type="button" className="btn" disabled={busy} onClick={save}>
            {t('sessionRecord.save')}
          </button>
          <button type="button" className="btn bare" disabled={busy} onClick={cancel}>
            {t('sessionRecord.cancel')}
          </button>
        </>
      ) : (
        <>
          <button type="button" className="btn bare" disabled={busy} onClick={edit}>
            {t('sessionRecord.edit')}
          </button>
          <button type="button" className="btn bare" disabled={busy} onClick={moveToTrash}>
            {t('sessionRecord.delete')}
          </button>
        </>
      )}
      {(gone || error) && <Notice wrong>{gone ? t('sessionRecord.gone') : error}</Notice>}
    </div>
  )
}
