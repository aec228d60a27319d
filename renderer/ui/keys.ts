interface KeyPress {
  key: string
  /** React's event carries the page's own one, which alone knows of a composition. */
  nativeEvent?: { isComposing: boolean }
  isComposing?: boolean
}

/** Hangul is composed: an Enter that only finishes a syllable submits nothing. */
const composing = (press: KeyPress): boolean => press.nativeEvent?.isComposing ?? press.isComposing ?? false

export const isSubmit = (press: KeyPress): boolean => press.key === 'Enter' && !composing(press)

export const isCancel = (press: KeyPress): boolean => press.key === 'Escape' && !composing(press)

/** Where the keys belong to the text. */
export const TYPING = 'input, textarea, select, [contenteditable]:not([contenteditable=false])'
