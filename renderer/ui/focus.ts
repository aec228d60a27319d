/** True when no control has the focus, as after the focused one was removed or disabled. */
export const isFocusLost = (): boolean =>
  document.activeElement === null || document.activeElement === document.body

/** A selector for elements that can take the focus. */
export const CONTROLS = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]'
