/** Logs the failure of work that nobody awaits: `sweep().catch(logFailure('trash sweep'))`. */
export const logFailure =
  (work: string) =>
  (error: unknown): void =>
    console.error(`[orvanel] ${work} failed:`, error)
