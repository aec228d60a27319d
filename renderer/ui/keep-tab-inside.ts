import type { KeyboardEvent } from 'react'
import { CONTROLS, canBeSeen } from './focus.ts'

/** A key handler for a panel that covers the page: Tab cycles through its controls. */
export function keepTabInside(press: KeyboardEvent<HTMLElement>): void {
  // During IME composition, it chooses a candidate.
  if (press.key !== 'Tab' || press.defaultPrevented || press.nativeEvent.isComposing) return
  const controls = [...press.currentTarget.querySelectorAll<HTMLElement>(CONTROLS)].filter(isTabStop)
  if (press.shiftKey) controls.reverse()
  if (press.target !== controls.at(-1)) return
  press.preventDefault()
  controls[0]!.focus()
}

const isTabStop = (control: HTMLElement) =>
  control.tabIndex >= 0 && !control.matches(':disabled, [inert], [inert] *') && canBeSeen(control)
