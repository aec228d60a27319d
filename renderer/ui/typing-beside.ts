/** With some input methods, a letter outside a field is a `Process` key. */
export const isLetter = ({ key, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  ((key.length === 1 && key !== ' ') || key === 'Process') && !ctrlKey && !metaKey

/**
 * Whoever types on after a field has closed would press the button that has the focus now, with each space and with Enter.
 * So a button ignores the first of these after a letter, and Enter after such a space.
 */
export function ignoreTypingOnButtons(): void {
  /** The last letter typed on the focused button. */
  let letter: KeyboardEvent | null = null
  let isSpaced = false

  const onKeyDown = (press: KeyboardEvent) => {
    const { key, target } = press
    if (isLetter(press)) {
      letter = (target as Element).closest('button') && press
      isSpaced = false
    } else if (key === ' ' || key === 'Enter') {
      // A shortcut has prevented its letter's default.
      const isWord = letter?.target === target && !letter!.defaultPrevented && !(isSpaced && key === ' ')
      if (isWord) press.preventDefault()
      isSpaced = isWord && key === ' '
      if (!isSpaced) letter = null
    }
  }
  addEventListener('keydown', onKeyDown, true)
  addEventListener('focusout', () => {
    letter = null
  })
}
