import type { AccountUser } from '#shared/records/account.ts'

/** The user remembered on this device, identified by back end and user id. */
export interface AccountPrincipal {
  authOrigin: string
  userId: string
  email: string | null
  name?: string
}

export const toAccountUser = ({ userId, email, name }: AccountPrincipal): AccountUser => ({
  id: userId,
  email,
  ...(name && { name }),
})

/** The origin of a server: https for any host, http only for this machine. */
export function normalizeAuthOrigin(text: string): string {
  const invalid = () => new Error('Invalid Auth origin')
  // biome-ignore lint/suspicious/noControlCharactersInRegex: an address must not contain them.
  if (text !== text.trim() || /[\u0000-\u001f\u007f]/.test(text)) throw invalid()
  if (!/^https?:\/\/[^/?#\\@]+\/?$/i.test(text)) throw invalid()
  const url = URL.parse(text)
  if (!url || url.username || url.password || url.search || url.hash || url.pathname !== '/') throw invalid()
  if (url.protocol === 'http:' && !(url.hostname === '127.0.0.1' && url.port)) throw invalid()
  return url.origin
}

export function normalizeUserId(value: unknown): string {
  if (
    typeof value !== 'string' ||
    !/^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i.test(value)
  ) {
    throw new Error('Invalid account user ID')
  }
  return value.toLowerCase()
}
