import { isRecord } from '#shared/records/reading.ts'
import { type AccountPrincipal, normalizeAuthOrigin, normalizeUserId } from './identity.ts'

/** The account as this device remembers it. */
export interface AccountRecord {
  version: 1
  principal: AccountPrincipal | null
  /** The back-end client's session, as the text it stores under its key. */
  sdk: { [SESSION_KEY]?: string }
  /** A deletion that the server prepared and that still has to be confirmed. */
  deletion?: AccountDeletion
  /** The server says that the account is gone. */
  closed?: true
}

export interface AccountDeletion {
  receipt: string
  /** The server that issued the receipt. */
  apiOrigin: string
}

export const SESSION_KEY = 'orvanel-auth'

export const isReceipt = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{43}$/.test(value)

export const emptyRecord = (): AccountRecord => ({ version: 1, principal: null, sdk: {} })

/**
 * Checks every record that is read or written. `sanitize` removes Google's tokens, which a new session may
 * contain and a stored record must not.
 */
export function validateRecord(value: unknown, sanitize = false): AccountRecord {
  if (!isRecord(value) || value.version !== 1 || !isRecord(value.sdk) || value.principal === undefined) {
    throw new Error('Invalid account record')
  }
  const principal = value.principal === null ? null : readPrincipal(value.principal)
  const sdk: AccountRecord['sdk'] = {}
  for (const [key, text] of Object.entries(value.sdk)) {
    if (key !== SESSION_KEY || typeof text !== 'string' || !principal) {
      throw new Error('Invalid account session')
    }
    const session = readSession(text, principal.userId, sanitize)
    const { full_name, name } = isRecord(session.user.user_metadata) ? session.user.user_metadata : {}
    const known = principal.name ?? displayName(full_name) ?? displayName(name)
    if (known) principal.name = known
    sdk[SESSION_KEY] = JSON.stringify(session)
  }
  const record: AccountRecord = { version: 1, principal, sdk }
  if (value.deletion !== undefined) record.deletion = readDeletion(value.deletion, principal)
  if (value.closed !== undefined) {
    if (value.closed !== true || !principal) throw new Error('Invalid closed account')
    record.closed = true
  }
  return record
}

function readPrincipal(value: unknown): AccountPrincipal {
  if (
    !isRecord(value) ||
    typeof value.authOrigin !== 'string' ||
    typeof value.userId !== 'string' ||
    !(value.email === null || typeof value.email === 'string') ||
    !(value.name === undefined || typeof value.name === 'string')
  ) {
    throw new Error('Invalid account principal')
  }
  const name = displayName(value.name)
  return {
    authOrigin: normalizeAuthOrigin(value.authOrigin),
    userId: normalizeUserId(value.userId),
    email: value.email,
    ...(name && { name }),
  }
}

function readSession(text: string, userId: string, sanitize: boolean) {
  const session = parse(text)
  if (
    !isRecord(session) ||
    !isRecord(session.user) ||
    !isUser(session.user.id, userId) ||
    !isFilled(session.access_token) ||
    !isFilled(session.refresh_token)
  ) {
    throw new Error('Invalid account session')
  }
  const { provider_token, provider_refresh_token, ...kept } = session
  if (!sanitize && (provider_token !== undefined || provider_refresh_token !== undefined)) {
    throw new Error('Unexpected provider credentials')
  }
  return { ...kept, user: { ...session.user, id: userId } as Record<string, unknown> }
}

function readDeletion(value: unknown, principal: AccountPrincipal | null): AccountDeletion {
  if (!principal || !isRecord(value) || !isReceipt(value.receipt) || typeof value.apiOrigin !== 'string') {
    throw new Error('Invalid account deletion')
  }
  return { receipt: value.receipt, apiOrigin: normalizeAuthOrigin(value.apiOrigin) }
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== ''

const displayName = (value: unknown): string | undefined =>
  (typeof value === 'string' && value.trim()) || undefined

function isUser(id: unknown, userId: string): boolean {
  try {
    return normalizeUserId(id) === userId
  } catch {
    return false
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
