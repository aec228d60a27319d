import { translateError } from '#shared/language/translate-error.ts'

/** The sentence to show for a failed call: without the shell's wrapping, in the language of this window. */
export const stripIpcError = (message: string): string =>
  translateError(message.replace(/^(?:Error: )?(?:Error invoking remote method '[^']*': )?(?:Error: )?/, ''))

/** A failure's own words, for whoever passes them on unchanged. */
export const messageOf = (failure: unknown): string =>
  failure instanceof Error ? failure.message : String(failure)

/** The sentence to show for anything that was caught. */
export const failureText = (failure: unknown): string => stripIpcError(String(failure))
