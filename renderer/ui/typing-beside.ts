/** With some input methods, a letter outside a field is a `Process` key. */
const isLetter = ({ key, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  ((key.length === 1 && key !== ' ') || key === 'Process') && !ctrlKey && !metaKey

/**
 * Whoever types on after a field has closed would press the button that has the focus now, with each space and with Enter.
 * So a button ignores these right after a letter.
 */
export function ignoreTypingOnButtons(): void {
  /** The last letter, unless something else than a space has followed. */
  let letter: KeyboardEvent | null = null
  let isSpaced = false
  const onKeyDown = (press: KeyboardEvent) => {
    const { key, target } = press
    // A shortcut has prevented its letter's default.
    const continuesWord = letter?.target === target && !letter!.defaultPrevented
    const isIgnored =
      continuesWord &&
      (target as Element).closest('button') !== null &&
      (key === 'Enter' || (key === ' ' && !isSpaced))
    if (isIgnored) press.preventDefault()
    isSpaced = isIgnored && key === ' '
    if (!isSpaced) letter = isLetter(press) ? press : null
  }
  addEventListener('keydown', onKeyDown, true)
}
