import { translateError } from '#shared/language/translate-error.ts'

/** The message to show for a failed call: without Electron's IPC prefix, and translated. */
export const stripIpcError = (message: string): string =>
  translateError(message.replace(/^(?:Error: )?(?:Error invoking remote method '[^']*': )?(?:Error: )?/, ''))

/** The message to show for any caught value. */
export const failureText = (failure: unknown): string => stripIpcError(String(failure))
