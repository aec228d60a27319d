import { type RefObject, useEffect, useRef } from 'react'

type Answer = () => boolean | Promise<boolean>

/** How a parent asks an inner editor whether it may close. On false the editor itself shows what is unsaved. */
export type EditorGuard = RefObject<Answer>

const allow = () => true

/** For the parent: a guard that allows everything until an editor answers it. */
export const useEditorGuard = (): EditorGuard => useRef(allow)

/** For the editor: answers the parent's guard while it is mounted. */
export function useGuardAnswer(guard: EditorGuard, answer: Answer): void {
  useEffect(() => {
    guard.current = answer
  })
  useEffect(
    () => () => {
      guard.current = allow
    },
    [guard],
  )
}
