/**
 * Lets a held Enter count once, in the whole window: by the time it repeats, something else may have the focus. Only in a
 * text of several lines, it adds more of them.
 */
export function countHeldEnterOnce(): void {
  addEventListener(
    'keydown',
    press => {
      const isHeld = press.repeat && press.key === 'Enter'
      if (!isHeld || (press.target as Element).closest('textarea, [contenteditable=true]')) return
      press.preventDefault()
      press.stopImmediatePropagation()
    },
    true,
  )
}
