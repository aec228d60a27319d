import { TYPING } from './keys.ts'

/** Reacts at once although a menu is open: another menu, the sidebar, and buttons that look like one. */
const REACTS = '[popover], [popovertarget], .side-part, .add, .btn:not(li *, .late)'

/** Keys that write, or press a button. */
const WRITES = /^(Key|Digit|Slash|Space|Enter)/

/** Words are typed this soon after a click, and their letters this soon after each other. */
const TYPING_MS = 1000

/** Double letters are typed faster than this. A slower second press is one more try to use a shortcut. */
const SECOND_TRY_MS = 250

/**
 * Lets a click outside an open menu or panel only close it. Chromium would also press what lies there. Text reacts, too:
 * the press has already set the caret.
 */
export function ignoreOutsideClicks(): void {
  let closesOnly = false
  let ignoredAt = -Infinity
  let ignoredKey = ''
  addEventListener(
    'pointerdown',
    ({ target }) => {
      const reacts = (target as Element).closest(REACTS)
      closesOnly = !reacts && document.querySelector('[popover=auto]:popover-open') !== null
    },
    true,
  )
  addEventListener(
    'click',
    click => {
      // Keys and assistive technology click with a count of 0.
      if (!closesOnly || click.detail === 0) return
      ignoredAt = performance.now()
      ignoredKey = ''
      click.preventDefault()
      click.stopImmediatePropagation()
    },
    true,
  )
  // What is typed next was meant for a field that the click would have opened. It must not act as shortcuts.
  addEventListener(
    'keydown',
    press => {
      const now = performance.now()
      if (now - ignoredAt > TYPING_MS || !WRITES.test(press.code) || press.metaKey || press.ctrlKey) return
      if (press.target instanceof Element && press.target.closest(TYPING)) return
      const isSecondTry = press.code === ignoredKey && now - ignoredAt > SECOND_TRY_MS
      ignoredAt = now
      ignoredKey = press.code
      if (isSecondTry) return
      press.preventDefault()
      press.stopImmediatePropagation()
    },
    true,
  )
}
