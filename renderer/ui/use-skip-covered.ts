import { type RefObject, useEffect } from 'react'
import { CONTROLS } from './focus.ts'

/** How much of a control has to show for its focus ring to be seen. */
const VISIBLE_PX = 12

/** Makes Tab skip the controls, inside the element `under`, that a pane on the right side covers. */
export function useSkipCovered(pane: RefObject<HTMLElement | null>, under: string): void {
  useEffect(() => {
    const onKeyDown = (press: KeyboardEvent) => {
      if (press.key !== 'Tab' || !pane.current) return
      const controls = [...(document.querySelector(under)?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])]
      const { left } = pane.current.getBoundingClientRect()
      for (const control of controls.filter(control => isCovered(control, left))) skipOnce(control)
    }
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [pane, under])
}

function isCovered(control: HTMLElement, paneLeft: number): boolean {
  if (control.tabIndex < 0 || control.getBoundingClientRect().left + VISIBLE_PX < paneLeft) return false
  // These are drawn above the pane.
  return !control.closest('[popover], dialog, .sess-box')
}

/** Removes a control from the tab order until the browser has moved the focus, which it does before the timer runs. */
function skipOnce(control: HTMLElement): void {
  const own = control.getAttribute('tabindex')
  control.tabIndex = -1
  setTimeout(() =>
    own === null ? control.removeAttribute('tabindex') : control.setAttribute('tabindex', own),
  )
}
