/**
 * Lets a click outside an open menu or panel only close it. Chromium would also press what lies there. Another menu and
 * the sidebar still react at once, and so does text, in which the press has already set the caret.
 */
export function ignoreOutsideClicks(): void {
  let closesOnly = false
  addEventListener(
    'pointerdown',
    ({ target }) => {
      const reacts = (target as Element).closest('[popover], [popovertarget], .side-part')
      closesOnly = !reacts && document.querySelector('[popover=auto]:popover-open') !== null
    },
    true,
  )
  addEventListener(
    'click',
    click => {
      // Keys and assistive technology click with a count of 0.
      if (!closesOnly || click.detail === 0) return
      click.preventDefault()
      click.stopImmediatePropagation()
    },
    true,
  )
}
