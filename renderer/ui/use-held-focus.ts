import { type FocusEvent, type RefObject, useLayoutEffect, useRef } from 'react'

/**
 * Keeps the keyboard's place around a control that comes and goes: it has the focus again after it was disabled for
 * a while, and gives it back to where it came from when it is taken away. Answers what the control has to report.
 */
export function useHeldFocus(control: RefObject<HTMLInputElement | HTMLButtonElement | null>) {
  const held = useRef(false)
  const from = useRef<Element | null>(null)

  useLayoutEffect(() => {
    if (held.current && isLost() && !control.current?.disabled)
      control.current?.focus({ preventScroll: true })
  })
  useLayoutEffect(
    () => () => {
      if (!held.current) return
      queueMicrotask(() => {
        if (isLost() && from.current instanceof HTMLElement) from.current.focus({ preventScroll: true })
      })
    },
    [],
  )

  return {
    onFocus({ relatedTarget }: FocusEvent) {
      held.current = true
      from.current ??= relatedTarget
    },
    onBlur() {
      // Disabled, it only lends the focus.
      held.current = control.current?.disabled ?? false
    },
  }
}

const isLost = () => document.activeElement === document.body
