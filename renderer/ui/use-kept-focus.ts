import { useLayoutEffect, useRef } from 'react'
import { isFocusLost } from './focus.ts'

/**
 * What stands still for a moment takes the focus from its controls. It comes back when things go on: in a pop-up or a
 * list to the next control, where the write has taken away the one that asked for it or has made it useless.
 */
export function useKeptFocus(still: boolean): void {
  const held = useRef<Element | null>(null)
  const following = useRef<HTMLElement[]>([])
  useLayoutEffect(() => {
    if (still) {
      held.current = document.activeElement
      following.current = controlsAfter(document.activeElement)
      return
    }
    const element = held.current
    held.current = null
    if (!isFocusLost() || !(element instanceof HTMLElement)) return
    if (focus(element)) return
    // An editor that has closed meanwhile may have a better place to go to.
    queueMicrotask(() => isFocusLost() && following.current.some(focus))
  }, [still])
}

/** False for what is gone or can't be used. */
function focus(control: HTMLElement): boolean {
  control.focus({ preventScroll: true })
  return document.activeElement === control
}

function controlsAfter(element: Element | null): HTMLElement[] {
  const around = element?.closest('[popover], ul')
  const controls = [...(around?.querySelectorAll<HTMLElement>('button, input, select, textarea') ?? [])]
  const at = controls.indexOf(element as HTMLElement)
  return at < 0 ? [] : [...controls.slice(at + 1), ...controls.slice(0, at).reverse()]
}
