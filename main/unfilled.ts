/** Marks an operation whose types are settled and whose work is still being written. */
export const unfilled = (..._given: unknown[]): never => {
  throw new Error('not written yet')
}
