import { type FocusEvent, type RefObject, useLayoutEffect, useRef } from 'react'
import { isFocusLost } from './focus.ts'

type Control = HTMLInputElement | HTMLButtonElement

/**
 * Manages the focus of a temporary control. The control gets the focus back after being disabled. When it unmounts,
 * the focus goes to where it came from, or to the button that replaces it. Returns the control's `onFocus` and
 * `onBlur` handlers.
 */
export function useHeldFocus(control: RefObject<Control | null>) {
  const held = useRef(false)
  /** Set by the first focus only: a refused leave focuses the control again, from whatever was pressed. */
  const from = useRef<Element | null>(undefined)

  useLayoutEffect(() => {
    if (held.current && isFocusLost() && !control.current?.disabled)
      control.current?.focus({ preventScroll: true })
  })
  useLayoutEffect(() => {
    const element = control.current
    return () => {
      if (!held.current || !element) return
      const successor = successorOf(element)
      queueMicrotask(() => giveFocus(from.current?.isConnected ? from.current : successor()))
    }
  }, [control])

  return {
    onFocus({ relatedTarget }: FocusEvent) {
      held.current = true
      if (from.current === undefined) from.current = relatedTarget
    },
    onBlur() {
      // A blur caused by disabling the control doesn't count.
      held.current = control.current?.disabled ?? false
    },
  }
}

/** Call before an element is removed. The result finds the button that has replaced it or its parent. */
function successorOf(element: Element): () => Element | null | undefined {
  const places = [element, element.parentElement!].map(({ parentElement, previousElementSibling }) => ({
    parent: parentElement,
    before: previousElementSibling,
  }))
  return () => {
    const place = places.find(({ parent }) => parent?.isConnected)
    const next = place?.before ? place.before.nextElementSibling : place?.parent?.firstElementChild
    return next?.matches('button') ? next : null
  }
}

function giveFocus(to: Element | null | undefined): void {
  if (!(to instanceof HTMLElement) || !isFocusLost()) return
  to.focus({ preventScroll: true })
  if (!to.matches(':disabled')) return
  // The target is disabled while a write runs: focus it once it is enabled.
  const enabled = new MutationObserver(() => {
    enabled.disconnect()
    if (isFocusLost()) to.focus({ preventScroll: true })
  })
  enabled.observe(to, { attributeFilter: ['disabled'] })
}
