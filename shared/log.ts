/** Both processes have a console, but this folder includes the types of neither. */
declare const console: { error(...parts: unknown[]): void }

/** Logs an unexpected failure that the user needn't see: `sweep().catch(logFailure('trash sweep'))`. */
export const logFailure =
  (work: string) =>
  (error: unknown): void =>
    console.error(`[orvanel] ${work} failed:`, error)
