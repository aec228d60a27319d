/** Addresses are stored percent-encoded, which makes a Korean file name unreadable. */
export function readableAddress(url: string): string {
  try {
    return decodeURI(url)
  } catch {
    return url
  }
}
