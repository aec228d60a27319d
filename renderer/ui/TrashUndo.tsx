import { useEffect, useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import { Notice } from './Notice.tsx'
import { useHeldFocus } from './use-held-focus.ts'
import { useWrite } from './use-write.ts'

/** How long Undo is offered. */
export const UNDO_MS = 8000

interface TrashUndoProps {
  restore: () => Promise<unknown>
  /** Called once: with true after a restore, with false when the time is up. */
  onDone: (restored: boolean) => void
}

/** Says that something was moved to the trash, and offers Undo. Give it the record's id as its `key`. */
export function TrashUndo({ restore, onDone }: TrashUndoProps) {
  const { busy, error, write } = useWrite()
  const button = useRef<HTMLButtonElement>(null)
  const focus = useHeldFocus(button)
  const latest = useRef(onDone)
  latest.current = onDone

  const waiting = !busy && !error
  useEffect(() => {
    if (!waiting) return
    const timer = setTimeout(() => latest.current(false), UNDO_MS)
    return () => clearTimeout(timer)
  }, [waiting])

  return (
    <Notice className="trash-undo">
      {t('sessionRecord.binned')}
      <button
        type="button"
        ref={button}
        {...focus}
        className="link"
        disabled={busy}
        onClick={async () => {
          if (await write(restore)) latest.current(true)
        }}
      >
        {t('sessionRecord.undo')}
      </button>
      {error && (
        <span className="late" role="alert">
          {error}
        </span>
      )}
    </Notice>
  )
}
