import { useLayoutEffect, useRef } from 'react'
import { isFocusLost } from './focus.ts'

/**
 * A control loses the focus when it is disabled. This restores the focus when `disabled` turns false. If the control is
 * gone or still disabled, the next control in the same popover or list gets it.
 */
export function useKeptFocus(disabled: boolean): void {
  const held = useRef<Element | null>(null)
  const following = useRef<HTMLElement[]>([])
  useLayoutEffect(() => {
    if (disabled) {
      // A disabled control loses the focus when the next frame is drawn.
      const focused = document.activeElement
      held.current = focused
      following.current = controlsAfter(focused)
      return
    }
    const element = held.current
    held.current = null
    if (!isFocusLost() || !(element instanceof HTMLElement)) return
    if (focus(element)) return
    // Deferred, so that an editor that has just closed can place the focus first.
    queueMicrotask(() => isFocusLost() && following.current.some(focus))
  }, [disabled])
}

/** False if the control is removed or disabled. */
function focus(control: HTMLElement): boolean {
  control.focus({ preventScroll: true })
  return document.activeElement === control
}

function controlsAfter(element: Element | null): HTMLElement[] {
  const around = element?.closest('[popover], ul')
  const controls = [...(around?.querySelectorAll<HTMLElement>('button, input, select, textarea') ?? [])]
  const at = controls.indexOf(element as HTMLElement)
  if (at < 0) return []
  // One press too many must not delete anything.
  const following = [...controls.slice(at + 1), ...controls.slice(0, at).reverse()].filter(
    control => !control.matches('.late'),
  )
  if (!element!.matches('[data-repeatable]')) return following
  // From “down” to “up”.
  return [...element!.parentElement!.querySelectorAll<HTMLElement>('[data-repeatable]'), ...following]
}
