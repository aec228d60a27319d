import { createHash, randomBytes } from 'node:crypto'
import { type Answer, type Call, isFromAnotherSite, Refused } from '../cloud/http.ts'
import type { Calendars } from './calendars.ts'
import { consentPage } from './consent-page.ts'
import { refused } from './errors.ts'
import { fullScope, isCalendarScope, SCOPES, type Scope } from './scopes.ts'
import type { GoogleStore } from './store.ts'

const CLIENT_ID = 'orvanel-local.apps.googleusercontent.com'

const CODE_MS = 10 * 60_000

/** The account of an access token, and its scopes, separated by spaces. */
export interface Bearer {
  email: string
  scope: string
}

export interface TokenAnswer {
  access_token: string
  refresh_token?: string
  expires_in: number
  scope: string
  token_type: 'Bearer'
}

interface Consent extends Bearer {
  redirectUri: string
  challenge: string
  offline: boolean
}

/** Google's consent page, token endpoint and userinfo, for one client. */
export class OAuth {
  /** The lifetime of a new access token in seconds. */
  tokenLifetime = 3600
  clientId = CLIENT_ID
  /** Grants of the former client. */
  readonly #foreign = new Set<string>()
  readonly #store: GoogleStore
  readonly #calendars: Calendars

  constructor(store: GoogleStore, calendars: Calendars) {
    this.#store = store
    this.#calendars = calendars
  }

  page({ query }: Call): Answer {
    const { scopes } = this.readConsentRequest(query)
    return {
      status: 200,
      body: consentPage(this.#calendars.people(), scopes, query),
      headers: {
        'content-type': 'text/html; charset=utf-8',
        'cache-control': 'no-store',
        // With "no-referrer", the browser would send no origin with this page's form.
        'referrer-policy': 'same-origin',
        'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
      },
    }
  }

  /** Handles the page's form: redirects the browser to the client with a code, or with the refusal. */
  decide(call: Call): Answer {
    if (isFromAnotherSite(call)) throw oauthError(403, 'access_denied', 'The form came from another site.')
    const { query } = call
    const { redirectUri, scopes, challenge } = this.readConsentRequest(query)
    const form = new URLSearchParams(call.body.toString())
    const email = form.get('email') ?? ''
    const granted = scopes.filter(scope => !isCalendarScope(scope) || form.getAll('scope').includes(scope))

    const back = new URL(redirectUri)
    if (form.has('cancel') || !granted.length) back.searchParams.set('error', 'access_denied')
    else {
      if (!this.#calendars.person(email)) throw oauthError(400, 'invalid_request', 'No such account.')
      const earlier = query.get('include_granted_scopes') === 'true' ? this.#grantedBy(email) : []
      const scope = [...new Set([...granted.map(fullScope), ...earlier])].reverse().join(' ')
      const offline = query.get('access_type') === 'offline'
      back.searchParams.set('code', this.#newCode({ email, scope, redirectUri, challenge, offline }))
    }
    if (query.has('state')) back.searchParams.set('state', query.get('state')!)
    return { status: 303, headers: { location: back.href } }
  }

  token(call: Call): Answer {
    const form = new URLSearchParams(call.body.toString())
    if (form.get('client_id') !== this.clientId || form.get('client_secret') !== this.#store.clientSecret) {
      throw oauthError(401, 'invalid_client', 'The OAuth client was not found.')
    }
    const grantType = form.get('grant_type')
    if (grantType === 'authorization_code') return { status: 200, body: this.#exchange(form) }
    if (grantType !== 'refresh_token') throw oauthError(400, 'unsupported_grant_type', 'Invalid grant_type.')
    const grant = this.#store.get<Bearer>(
      'SELECT email, scope FROM refresh_tokens WHERE token = ?',
      form.get('refresh_token'),
    )
    if (!grant) throw oauthError(400, 'invalid_grant', 'Token has been expired or revoked.')
    if (this.#foreign.has(form.get('refresh_token')!))
      throw oauthError(401, 'unauthorized_client', 'Unauthorized')
    return { status: 200, body: this.#accessToken(grant) }
  }

  userinfo(call: Call): Answer {
    const bearer = this.bearer(call)
    requireScope(bearer, 'openid')
    const { sub, email } = this.#calendars.person(bearer.email)!
    return { status: 200, body: { sub, ...(hasScope(bearer, 'email') && { email, email_verified: true }) } }
  }

  bearer({ headers }: Call): Bearer {
    const bearer = this.#store.get<Bearer>(
      'SELECT email, scope FROM access_tokens WHERE token = ? AND expires_at > ?',
      /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1] ?? '',
      Date.now(),
    )
    if (!bearer) throw refused(401, 'authError', 'Invalid Credentials')
    return bearer
  }

  grant(bearer: Bearer): Required<TokenAnswer> {
    const token = `1//${randomToken()}`
    this.#store.run('INSERT INTO refresh_tokens VALUES (?, ?, ?)', token, bearer.email, bearer.scope)
    return { ...this.#accessToken(bearer), refresh_token: token }
  }

  /** Registers another client, which can't use the grants of the former one. */
  changeClient() {
    this.clientId = `another-${CLIENT_ID}`
    for (const { token } of this.#store.all<{ token: string }>('SELECT token FROM refresh_tokens')) {
      this.#foreign.add(token)
    }
  }

  expireTokens(email: string) {
    this.#store.run('DELETE FROM access_tokens WHERE email = ?', email)
  }

  revoke(email: string) {
    this.#store.run('DELETE FROM refresh_tokens WHERE email = ?', email)
    this.expireTokens(email)
  }

  readConsentRequest(query: URLSearchParams) {
    if (query.get('client_id') !== this.clientId)
      throw oauthError(401, 'invalid_client', 'The OAuth client was not found.')
    return readRequest(query)
  }

  #newCode(consent: Consent): string {
    const code = `4/${randomToken()}`
    this.#store.run('DELETE FROM codes WHERE expires_at <= ?', Date.now())
    this.#store.run('INSERT INTO codes VALUES (?, ?, ?)', code, JSON.stringify(consent), Date.now() + CODE_MS)
    return code
  }

  #exchange(form: URLSearchParams): TokenAnswer {
    const row = this.#store.get<{ consent: string }>(
      'DELETE FROM codes WHERE code = ? AND expires_at > ? RETURNING consent',
      form.get('code'),
      Date.now(),
    )
    const consent: Consent | undefined = row && JSON.parse(row.consent)
    if (consent?.redirectUri !== form.get('redirect_uri'))
      throw oauthError(400, 'invalid_grant', 'Bad Request')
    const verifier = form.get('code_verifier') ?? ''
    if (createHash('sha256').update(verifier).digest('base64url') !== consent.challenge) {
      throw oauthError(400, 'invalid_grant', 'Invalid code verifier.')
    }
    return consent.offline ? this.grant(consent) : this.#accessToken(consent)
  }

  #accessToken({ email, scope }: Bearer): TokenAnswer {
    const token = `ya29.${randomToken()}`
    const expiresAt = Date.now() + this.tokenLifetime * 1000
    this.#store.run('DELETE FROM access_tokens WHERE expires_at <= ?', Date.now())
    this.#store.run('INSERT INTO access_tokens VALUES (?, ?, ?, ?)', token, email, scope, expiresAt)
    return { access_token: token, expires_in: this.tokenLifetime, scope, token_type: 'Bearer' }
  }

  #grantedBy(email: string): string[] {
    const grants = this.#store.all<Bearer>('SELECT DISTINCT scope FROM refresh_tokens WHERE email = ?', email)
    return grants.flatMap(grant => grant.scope.split(' '))
  }
}

/** The first of these scopes that the token has; refuses the request if it has none. */
export function requireScope(bearer: Bearer, ...scopes: Scope[]): Scope {
  const held = scopes.find(scope => hasScope(bearer, scope))
  if (!held) throw refused(403, 'insufficientPermissions', 'Request had insufficient authentication scopes.')
  return held
}

const hasScope = (bearer: Bearer, scope: Scope) => bearer.scope.split(' ').includes(fullScope(scope))

function readRequest(query: URLSearchParams) {
  const redirectUri = query.get('redirect_uri') ?? ''
  const back = URL.parse(redirectUri)
  if (back?.protocol !== 'http:' || back.hostname !== '127.0.0.1') {
    throw oauthError(400, 'redirect_uri_mismatch', 'Only an address on 127.0.0.1 is registered.')
  }
  const challenge = query.get('code_challenge')
  if (query.get('response_type') !== 'code' || !challenge || query.get('code_challenge_method') !== 'S256') {
    throw oauthError(400, 'invalid_request', 'A code with an S256 challenge has to be asked for.')
  }
  const scopes = (query.get('scope') ?? '').split(' ').map(asked => {
    const scope = SCOPES.find(name => asked === fullScope(name) || (asked === name && !isCalendarScope(name)))
    if (!scope) throw oauthError(400, 'invalid_scope', `Some requested scopes were invalid: ${asked}`)
    return scope
  })
  return { redirectUri, challenge, scopes }
}

const randomToken = () => randomBytes(32).toString('base64url')

const oauthError = (status: number, error: string, description: string) =>
  new Refused(status, { error, error_description: description })
