import { useEffect, useRef } from 'react'
import { isFocusLost } from '../../ui/focus.ts'
import type { EditorState } from '../model/editor-form.ts'

/** Returns the focus to where it was when the editor closes. Call the returned function before it opens. */
export function useReturnFocus(editor: EditorState | null): () => void {
  const opener = useRef<HTMLElement | null>(null)
  const isOpen = editor !== null

  useEffect(() => {
    if (!isOpen) return
    return () => {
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
          if (isFocusLost()) control?.focus({ preventScroll: true })
        }
      })
    }
  }, [isOpen])

  return () => {
    const focused = document.activeElement
    if (focused instanceof HTMLElement && !focused.closest('.cal-editor')) {
      opener.current = isFocusLost() ? null : focused
    }
  }
}
