interface KeyPress {
  key: string
  /** React's synthetic event has `isComposing` only on its native event. */
  nativeEvent?: { isComposing: boolean }
  isComposing?: boolean
}

/** During IME composition (Hangul), Enter and Escape only end the syllable. */
const composing = (press: KeyPress): boolean => press.nativeEvent?.isComposing ?? press.isComposing ?? false

export const isSubmit = (press: KeyPress): boolean => press.key === 'Enter' && !composing(press)

export const isCancel = (press: KeyPress): boolean => press.key === 'Escape' && !composing(press)

/** A selector for elements that take text input, where shortcuts must not fire. */
export const TYPING = 'input, textarea, select, [contenteditable]:not([contenteditable=false])'
