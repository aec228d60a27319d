/** What this window remembers under a key, or null, also when its storage refuses. */
export function remembered(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Remembers a text for the next launch; without storage the current launch goes on as it is. */
export function remember(key: string, text: string): void {
  try {
    localStorage.setItem(key, text)
  } catch {
    // Nothing on screen depends on it.
  }
}
