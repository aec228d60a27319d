/** How long the user waits for a save on this device before a message says so, and for one at Google. */
export const SLOW_SAVE_MS = 500
export const SLOW_GOOGLE_SAVE_MS = 1500

/** Calls `say` after this time, unless the returned function is called before: a short wait needs no message. */
export function sayIfSlow(say: () => void, ms: number): () => void {
  const timer = setTimeout(say, ms)
  return () => clearTimeout(timer)
}
