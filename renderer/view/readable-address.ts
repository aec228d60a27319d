/** Decodes an address for display: Korean is unreadable when percent-encoded. */
export function readableAddress(url: string): string {
  try {
    return decodeURI(url)
  } catch {
    return url
  }
}
