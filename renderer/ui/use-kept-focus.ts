import { useLayoutEffect, useRef } from 'react'

/** What stands still for a moment takes the focus from its controls. It comes back when things go on. */
export function useKeptFocus(still: boolean): void {
  const held = useRef<Element | null>(null)
  useLayoutEffect(() => {
    if (still) {
      held.current = document.activeElement
      return
    }
    const element = held.current
    held.current = null
    const lost = document.activeElement === null || document.activeElement === document.body
    if (lost && element instanceof HTMLElement && element.isConnected) element.focus({ preventScroll: true })
  }, [still])
}
