/** For `.catch(logFailure('what failed'))`: an unexpected failure that the user needn't see goes to the console. */
export const logFailure =
  (what: string) =>
  (failure: unknown): void =>
    console.warn(`${what} failed:`, failure)
