import { type FocusEvent, type RefObject, useLayoutEffect, useRef } from 'react'
import { isFocusLost } from './focus.ts'

type Control = HTMLInputElement | HTMLButtonElement

/**
 * Keeps the keyboard's place around a control that comes and goes: it has the focus again after it was disabled for
 * a while, and gives it back when it is taken away, to where it came from or to what then stands in its place.
 * Answers what the control has to report.
 */
export function useHeldFocus(control: RefObject<Control | null>) {
  const held = useRef(false)
  const from = useRef<Element | null>(null)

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
      from.current ??= relatedTarget
    },
    onBlur() {
      // Disabled, it only lends the focus.
      held.current = control.current?.disabled ?? false
    },
  }
}

/** To be asked before an element goes: finds the button that has come in its place, or in that of the line around it. */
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
  // What was asked for is still being written.
  const enabled = new MutationObserver(() => {
    enabled.disconnect()
    if (isFocusLost()) to.focus({ preventScroll: true })
  })
  enabled.observe(to, { attributeFilter: ['disabled'] })
}
