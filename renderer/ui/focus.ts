/** True when no control has the focus, as after the focused one was removed or disabled. */
export const isFocusLost = (): boolean =>
  document.activeElement === null || document.activeElement === document.body

/** A selector for elements that can take the focus. */
export const CONTROLS = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]'

/** False for what is hidden, as in a closed pop-up, in the folded sidebar or on a page that an open item covers. */
export const canBeSeen = (element: Element): boolean => element.checkVisibility({ visibilityProperty: true })

/** The topmost modal dialog: the one with the focus, or else the last in the document. */
export const topmostDialog = (): HTMLDialogElement | undefined =>
  document.activeElement?.closest<HTMLDialogElement>('dialog:modal') ??
  [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1)

/** Focuses the page's heading, for when the control that had the focus is gone. */
export function focusHeading(): void {
  const heading = document.querySelector<HTMLElement>('.column h1')
  if (!heading) return
  heading.tabIndex = -1
  heading.focus({ preventScroll: true })
}

/** Focuses a field. While the leave checks run, the page is inert, so this waits until it isn't. */
export function focusOnceActive(field: HTMLElement | null | undefined, options?: FocusOptions): void {
  const inertPart = field?.closest('[inert]')
  field?.focus(options)
  if (!inertPart) return
  const observer = new MutationObserver(() => {
    observer.disconnect()
    focusOnceActive(field, options)
  })
  observer.observe(inertPart, { attributeFilter: ['inert'] })
}
