/**
 * Whoever types on after a field has closed would press the button that has the focus now, with each space. So the first
 * letter takes the focus from it. Tab still goes on from there.
 */
export function ignoreTypingOnButtons(): void {
  addEventListener('keydown', press => {
    const { key, target, ctrlKey, metaKey } = press
    // With some input methods, a letter outside a field is a `Process` key.
    const isLetter = (key.length === 1 && key !== ' ') || key === 'Process'
    const button = (target as Element).closest('button')
    // In a menu, the arrow keys go on from the focused item.
    if (!isLetter || ctrlKey || metaKey || !button || button.closest('[role=menu]')) return
    // Afterwards, one knows whether it was a shortcut.
    setTimeout(() => press.defaultPrevented || button.blur())
  })
}
