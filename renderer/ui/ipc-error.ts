import { translateError } from '#shared/language/translate-error.ts'

/** The sentence to show for a failed call: without the shell's wrapping, in the language of this window. */
export const stripIpcError = (message: string): string =>
  translateError(message.replace(/^(?:Error: )?(?:Error invoking remote method '[^']*': )?(?:Error: )?/, ''))
