/**
 * Whoever types on after a field has closed would press the button that has the focus now, with each space. So the first
 * letter takes the focus from it. Tab still goes on from there.
 */
export function ignoreTypingOnButtons(): void {
  addEventListener('keydown', ({ key, target, ctrlKey, metaKey, defaultPrevented }) => {
    // With some input methods, a letter outside a field is a `Process` key.
    const isLetter = (key.length === 1 && key !== ' ') || key === 'Process'
    // A shortcut has prevented its default.
    if (!isLetter || ctrlKey || metaKey || defaultPrevented) return
    const button = (target as Element).closest('button')
    // In a menu, the arrow keys go on from the focused item.
    if (button && !button.closest('[popover]')) button.blur()
  })
}
