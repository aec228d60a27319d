// Node and browsers both have this parser, but the types of shared/ include neither's globals.
declare const URL: { parse(text: string): { readonly protocol: string; readonly host: string } | null }

const LINK_PROTOCOLS = ['http:', 'https:', 'mailto:']
export const LONGEST_ADDRESS = 2048

/** The address unchanged when a body may link to it, else null. */
export function safeHref(value: unknown): string | null {
  if (typeof value !== 'string' || !value || value.length > LONGEST_ADDRESS) return null
  const url = URL.parse(value)
  if (!url || !LINK_PROTOCOLS.includes(url.protocol)) return null
  // Chromium accepts spaces in a host, against the standard: a window would accept a link that saving then drops.
  return url.host.includes('%20') ? null : value
}
