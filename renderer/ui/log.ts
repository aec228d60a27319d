/** Logs an unexpected failure that the user needn't see: `refresh().catch(logFailure('refresh'))`. */
export const logFailure =
  (work: string) =>
  (error: unknown): void =>
    console.error(`[orvanel] ${work} failed:`, error)
