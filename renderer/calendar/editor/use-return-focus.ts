import { useEffect, useRef } from 'react'
import { isFocusLost } from '../../ui/focus.ts'
import { DOUBLE_CLICK_MS } from '../../ui/second-click.ts'
import { useLatest } from '../../ui/use-latest.ts'
import type { EditorState } from '../model/editor-form.ts'

/** Returns the focus to where it was when the editor closes. Call the returned function before it opens. */
export function useReturnFocus(editor: EditorState | null, saving: boolean): () => void {
  const opener = useRef<HTMLElement | null>(null)
  const isSaving = useLatest(saving)
  const isOpen = editor !== null

  useEffect(() => {
    if (!isOpen) return
    return () => {
      const saved = isSaving.current
      requestAnimationFrame(() => {
        // A moved block, or a row of the task list, was remounted as a new element with the same key.
        const entryKey = opener.current?.dataset.key
        const successor = entryKey && `.cal [data-key="${CSS.escape(entryKey)}"]`
        const fallbacks = [
          successor,
          '[data-new-event]',
          '.cal [data-slot][tabindex="0"]',
          '[data-tasks-toggle]',
        ]
        const found = fallbacks.map(selector =>
          selector ? document.querySelector<HTMLElement>(selector) : null,
        )
        for (const control of [opener.current, ...found]) {
          if (!control || !isFocusLost()) continue
          control.focus({ preventScroll: true })
          if (saved) ignoreSecondEnter(control)
        }
      })
    }
  }, [isOpen, isSaving])

  return () => {
    const focused = document.activeElement
    if (focused instanceof HTMLElement && !focused.closest('.cal-editor')) {
      opener.current = isFocusLost() ? null : focused
    }
  }
}

/** An Enter pressed twice to save an event would also press the control that gets the focus, and open the next one. */
function ignoreSecondEnter(control: HTMLElement): void {
  const ignore = (press: KeyboardEvent) => press.key === 'Enter' && press.preventDefault()
  control.addEventListener('keydown', ignore)
  setTimeout(() => control.removeEventListener('keydown', ignore), DOUBLE_CLICK_MS)
}
