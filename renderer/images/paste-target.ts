import { TYPING } from '../ui/keys.ts'

/** Whether a paste goes to a text field, and so not to the board. */
export const isImagePasteTarget = (target: unknown): boolean =>
  target instanceof Element && target.closest(TYPING) !== null
