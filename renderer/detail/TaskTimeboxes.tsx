import { useEffect, useId, useRef, useState, useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Timebox } from '#shared/records/timebox.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { type EditorGuard, useGuardAnswer } from '../ui/editor-guard.ts'
import { isFocusLost } from '../ui/focus.ts'
import { Icon } from '../ui/Icon.tsx'
import { isCancel } from '../ui/keys.ts'
import { MomentField } from '../ui/MomentField.tsx'
import { Notice } from '../ui/Notice.tsx'
import { showReason } from '../ui/show-reason.ts'
import { useStartAndEnd } from '../ui/use-start-and-end.ts'
import { dateFormat } from '../view/date-format.ts'
import { TimeboxEditor } from './timebox-editor.ts'

interface TaskTimeboxesProps {
  itemId: string
  blocks: readonly Timebox[]
  guard: EditorGuard
  /** Called after each write, to read again. */
  onChanged: () => Promise<unknown>
  hidden: boolean
}

/** The timeboxes of a task, with a form to add or edit one. */
export function TaskTimeboxes({ itemId, blocks, guard, onChanged, hidden }: TaskTimeboxesProps) {
  const [editor] = useState(() => new TimeboxEditor(itemId, orvanel.items))
  const { form, busy, error } = useSyncExternalStore(editor.state.subscribe, editor.state.get)
  useEffect(() => {
    editor.onChanged = onChanged
  })
  useGuardAnswer(guard, async () => {
    const settled = await editor.settle()
    if (!settled) showReason(editor.state.get().error)
    return settled
  })
  useLocalDraft(t('drafts.timebox'), editor.unsaved ? { itemId, ...form } : null)

  const times = useStartAndEnd(form ?? { start: '', end: '' }, editor.zone, changed => editor.edit(changed))
  const id = useId()
  const opened = form !== null
  const disabled = busy || opened
  const section = useRef<HTMLElement>(null)
  const addButton = useRef<HTMLButtonElement>(null)
  // The form or its error may be below the visible part of the detail.
  useEffect(() => {
    if (opened || error) section.current?.scrollIntoView({ block: 'nearest' })
  }, [opened, error])
  // Restores the focus after a write, which disables the focused control and may remove its form or row.
  const focused = useRef<HTMLElement>(null)
  useEffect(() => {
    if (busy || !focused.current || !isFocusLost()) return
    const next = opened ? focused.current : addButton.current
    next?.focus({ preventScroll: true })
  }, [busy, opened])
  return (
    <section
      ref={section}
      className="sub"
      aria-label={t('taskTimeboxes.taskTimeboxes')}
      // A form that blocks leaving must be visible, so that it can be closed.
      hidden={hidden && !error}
      onFocus={({ target }) => {
        focused.current = target
      }}
    >
      <header>
        <h2 title={t('taskTimeboxes.scheduleMultipleTimeboxesForThisTask')}>
          {t('taskTimeboxes.timeboxes')} <span className="count">{blocks.length}</span>
        </h2>
        <button
          type="button"
          ref={addButton}
          className="link"
          disabled={disabled}
          onClick={() => editor.open()}
        >
          {t('taskTimeboxes.addTimebox')}
        </button>
      </header>
      <ul className="rows">
        {blocks.map(block => {
          const label = moment(new Date(block.start))
          return (
            <li key={block.id}>
              <button
                type="button"
                className="grow"
                aria-label={t('taskTimeboxes.editTimebox', { label })}
                disabled={disabled}
                onClick={() => editor.open(block)}
              >
                {label} — {moment(new Date(block.end))}
              </button>
              <span className="acts">
                <button
                  type="button"
                  aria-label={t('taskTimeboxes.deleteTimebox', { label })}
                  title={t('common.delete')}
                  disabled={disabled}
                  onClick={() => editor.remove(block)}
                >
                  <Icon name="trash" className="s14" />
                </button>
              </span>
            </li>
          )
        })}
      </ul>
      {form && (
        <form
          className="recess timebox-form"
          onSubmit={submit => {
            submit.preventDefault()
            editor.save()
          }}
          onKeyDown={press => {
            if (busy || !isCancel(press)) return
            press.preventDefault()
            editor.cancel()
          }}
        >
          {(['start', 'end'] as const).map(end => (
            <span key={end}>
              <label className="label" htmlFor={id + end}>
                {t(end === 'start' ? 'taskTimeboxes.plannedStart' : 'taskTimeboxes.plannedEnd')}
              </label>
              <MomentField
                id={id + end}
                kind="datetime"
                required
                autoFocus={end === 'start'}
                disabled={busy}
                {...times[end]}
              />
            </span>
          ))}
          <p className="sum">
            {editor.zone} {t('taskTimeboxes.keptEvenAfterTheTaskIsCompleted')}
          </p>
          <div>
            <button type="submit" className="btn main" disabled={busy}>
              {t('taskTimeboxes.saveTimebox')}
            </button>
            <button type="button" className="btn bare" disabled={busy} onClick={() => editor.cancel()}>
              {t('common.cancel')}
            </button>
          </div>
        </form>
      )}
      {error && <Notice wrong>{error}</Notice>}
    </section>
  )
}

const moment = dateFormat({
  month: 'short',
  day: 'numeric',
  weekday: 'short',
  hour: '2-digit',
  minute: '2-digit',
})
