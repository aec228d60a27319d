import { translateError } from '#shared/language/translate-error.ts'

/** The sentence to show for a failed call: without the shell's wrapping, in the language of this window. */
export const stripIpcError = (message: string): string =>
  translateError(message.replace(/^(?:Error: )?(?:Error invoking remote method '[^']*': )?(?:Error: )?/, ''))

/** The sentence to show for anything that was caught. */
export const failureText = (failure: unknown): string => stripIpcError(String(failure))
