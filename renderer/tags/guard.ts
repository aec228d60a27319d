import { type RefObject, useEffect, useRef } from 'react'

/** Asked by whoever is about to take an editor away: false while it still holds something, and it then says what. */
export type Guard = RefObject<() => boolean>

const ready = () => true

/** For the owner of a guard that no editor has taken yet. */
export const useGuard = (): Guard => useRef(ready)

/** Answers the owner's guard for as long as this editor is shown. */
export function useGuarded(guard: Guard, answer: () => boolean): void {
  useEffect(() => {
    guard.current = answer
  })
  useEffect(
    () => () => {
      guard.current = ready
    },
    [guard],
  )
}
