import { useEffect, useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import type { AllocationEdit, Session } from '#shared/records/session.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import { formatElapsed } from '#shared/rhythm/labels.ts'
import { useNavigation } from '../navigation/navigation.ts'
import { keepTabInside } from '../ui/keep-tab-inside.ts'
import { LineEditor } from '../ui/LineEditor.tsx'
import { Notice } from '../ui/Notice.tsx'
import { takeTyped } from '../ui/typed-fields.ts'
import { taskLabel } from '../view/notes.ts'
import { AllocationReview } from './AllocationReview.tsx'
import { useElapsed } from './clock.tsx'
import { taskTotals, withTitle } from './session-log.ts'

interface StopPromptProps {
  session: Session
  workspaces: readonly Workspace[]
  log: string
  onLog: (log: string) => void
  /** The tasks finished during the session. */
  candidates: readonly Item[]
  edit: AllocationEdit | null
  onEdit: (edit: AllocationEdit | null) => void
  busy: boolean
  error: string
  onSave: () => void
  onBack: () => void
  onDiscard: () => void
}

/** Asks for the session's log when it ends. */
export function StopPrompt({
  session,
  workspaces,
  log,
  onLog,
  candidates,
  edit,
  onEdit,
  busy,
  error,
  onSave,
  onBack,
  onDiscard,
}: StopPromptProps) {
  const prompt = useRef<HTMLElement>(null)
  // Opened from the floating timer, the prompt appears during a navigation, when the page is inert and can't be focused.
  const navigating = useNavigation()?.navigating ?? false
  const awaitsFocus = useRef(navigating)
  useEffect(() => {
    if (navigating || !awaitsFocus.current) return
    awaitsFocus.current = false
    prompt.current?.querySelector('input')?.focus()
  }, [navigating])
  // It is below the buttons, which a long time allocation moves to the end of a low window.
  useEffect(() => {
    if (error) prompt.current?.querySelector(':scope > .notice')?.scrollIntoView({ block: 'nearest' })
  }, [error])

  const now = Date.parse(session.startedAt) + useElapsed(session.startedAt)
  const save = () => takeTyped() === null && onSave()
  const back = () => takeTyped() === null && onBack()
  const totals = taskTotals(session.taskIntervals ?? [], now)
  return (
    <section
      ref={prompt}
      className={`slip ${session.groupId ? 'is-wide' : ''}`}
      aria-label={t('sessionView.sessionLog')}
      onKeyDown={keepTabInside}
    >
      <h2>{t('sessionView.whatDidYouWorkOn')}</h2>
      <LineEditor
        label={t('sessionView.sessionLog')}
        placeholder={t('common.inOneLine')}
        autoFocus
        value={log}
        onChange={onLog}
        onSubmit={save}
        onCancel={back}
      />
      {candidates.length > 0 && (
        <div className="cand">
          {candidates.map(task => (
            <button
              type="button"
              key={task.id}
              className="btn"
              title={t('sessionView.addToTheSessionLog')}
              onClick={() => {
                onLog(withTitle(log, taskLabel(task)))
                prompt.current?.querySelector('input')?.focus()
              }}
            >
              <span className="cut">{taskLabel(task)}</span>
            </button>
          ))}
        </div>
      )}
      <AllocationReview {...{ session, workspaces, edit, onEdit, now }} />
      {totals.length > 0 && (
        <section className="per-task" aria-label={t('sessionView.timePerTask')}>
          <h3>{t('sessionView.timePerTaskIncludedInTheSessionTotal')}</h3>
          <ul>
            {totals.map(({ itemId, title, ms }) => (
              <li key={itemId}>
                <span>{title}</span>
                <span className="hide"> · </span>
                <span>{formatElapsed(ms)}</span>
              </li>
            ))}
          </ul>
        </section>
      )}
      <div className="slip-acts">
        <button type="button" className="btn main l" disabled={busy} onClick={save}>
          {t('sessionView.saveLog')}
        </button>
        <button type="button" className="btn l" disabled={busy} onClick={back}>
          {t('sessionView.back')}
        </button>
        <span className="grow" />
        <button type="button" className="btn bare late l" disabled={busy} onClick={onDiscard}>
          {t('sessionView.discard')}
        </button>
      </div>
      {error && <Notice wrong>{error}</Notice>}
    </section>
  )
}
