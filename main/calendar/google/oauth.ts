import { createHash, randomBytes } from 'node:crypto'
import { CONSENT_URL, type Fetch, TOKEN_URL, withTimeout } from './addresses.ts'

const scope = (name: string) => `https://www.googleapis.com/auth/${name}`
const CALENDAR_LIST_SCOPE = scope('calendar.calendarlist.readonly')

/**
 * The scopes for the ledger and the plans: the calendars that this app created, and the list in which it finds them.
 */
export const SCOPES = [scope('calendar.app.created'), CALENDAR_LIST_SCOPE]

/** The events of all the user's calendars. */
export const EVENTS_SCOPE = scope('calendar.events')

/** The scopes for an additional account. */
export const ACCOUNT_SCOPES = [CALENDAR_LIST_SCOPE, EVENTS_SCOPE, 'openid', 'email']

export interface GoogleClient {
  clientId: string
  clientSecret: string
}

export interface GoogleOAuthConfig extends GoogleClient {
  scopes: string[]
  /** Shows Google's account chooser. */
  selectAccount?: boolean
  /** The address of the account to preselect. */
  loginHint?: string
}

export interface TokenResponse {
  access_token: string
  /** In seconds. */
  expires_in: number
  refresh_token?: string
  /** The granted scopes, separated by spaces. */
  scope?: string
}

export class OAuthError extends Error {
  /** Google's own name for the refusal, such as `invalid_grant`. */
  readonly code: string | undefined

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

/** The OAuth client is never built in: it comes from the environment. */
export function googleClient(env = process.env): GoogleClient | null {
  const { GOOGLE_CLIENT_ID: clientId, GOOGLE_CLIENT_SECRET: clientSecret } = env
  return clientId && clientSecret ? { clientId, clientSecret } : null
}

/** Undefined when the answer doesn't name them. */
export const grantedScopes = (tokens: TokenResponse): string[] | undefined =>
  tokens.scope ? tokens.scope.split(' ') : undefined

export function pkcePair(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}

export function buildAuthUrl(
  config: GoogleOAuthConfig,
  redirectUri: string,
  challenge: string,
  state: string,
): string {
  const query = new URLSearchParams({
    client_id: config.clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    scope: config.scopes.join(' '),
    code_challenge: challenge,
    code_challenge_method: 'S256',
    state,
    access_type: 'offline',
    prompt: config.selectAccount ? 'select_account consent' : 'consent',
    ...(config.selectAccount && { include_granted_scopes: 'true' }),
    ...(config.loginHint && { login_hint: config.loginHint }),
  })
  return `${CONSENT_URL}?${query}`
}

export function exchangeCode(
  client: GoogleClient,
  code: string,
  verifier: string,
  redirectUri: string,
  fetch: Fetch,
  signal?: AbortSignal,
): Promise<TokenResponse> {
  const params = {
    grant_type: 'authorization_code',
    code,
    client_id: client.clientId,
    client_secret: client.clientSecret,
    redirect_uri: redirectUri,
    code_verifier: verifier,
  }
  return tokenRequest(params, fetch, signal)
}

export function refreshAccessToken(
  client: GoogleClient,
  refreshToken: string,
  fetch: Fetch,
): Promise<TokenResponse> {
  const params = {
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    client_id: client.clientId,
    client_secret: client.clientSecret,
  }
  return tokenRequest(params, fetch)
}

export async function tokenRequest(
  params: Record<string, string>,
  fetch: Fetch,
  signal?: AbortSignal,
): Promise<TokenResponse> {
  const response = await fetch(TOKEN_URL, {
    method: 'POST',
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams(params).toString(),
    signal: withTimeout(signal),
  })
  const answer = ((await response.json().catch(() => null)) ?? {}) as TokenResponse & OAuthRefusal
  // A successful answer whose body was cut off must not be stored as a grant without a token.
  if (response.ok && answer.access_token) return answer
  throw new OAuthError(answer.error_description ?? `token endpoint HTTP ${response.status}`, answer.error)
}

interface OAuthRefusal {
  error?: string
  error_description?: string
}
