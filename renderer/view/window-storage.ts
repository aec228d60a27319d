/** Reads a value from localStorage; null if there is none or localStorage fails. */
export function remembered(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Stores a value in localStorage for the next launch. */
export function remember(key: string, text: string): void {
  try {
    localStorage.setItem(key, text)
  } catch {
    // Ignored: the current launch doesn't need the stored value.
  }
}
