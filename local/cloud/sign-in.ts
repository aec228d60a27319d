import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { Account, Accounts } from './accounts.ts'
import { type Answer, type Call, fields, isFromAnotherSite, Refused } from './http.ts'
import { signInPage } from './sign-in-page.ts'
import type { Store } from './store.ts'

const CODE_LIFETIME_MS = 5 * 60_000
/** A client whose answer was lost may use its old refresh token once more within this time. */
const REUSE_MS = 10_000

interface RefreshToken {
  token: string
  session_id: string
  account_id: string
  replaced_by: string | null
  replaced_at: number | null
}

/** The sign-in service, under /auth/v1/: a page instead of Google's, and sessions like the real ones. */
export class SignIn {
  readonly #store: Store
  readonly #accounts: Accounts

  constructor(store: Store, accounts: Accounts) {
    this.#store = store
    this.#accounts = accounts
  }

  handle(call: Call, origin: string): Answer {
    switch (`${call.method} ${call.path}`) {
      case 'GET /auth/v1/authorize':
        return this.#page(call)
      case 'POST /auth/v1/authorize':
        return this.#choose(call)
      case 'POST /auth/v1/token':
        return { status: 200, body: this.#session(call, origin) }
      case 'GET /auth/v1/user':
        return { status: 200, body: userOf(this.#signedIn(call)) }
      case 'POST /auth/v1/logout':
        return this.#signOut(call)
    }
    throw refused(404, 'not_found', 'The requested path was not found')
  }

  /** Starts a new session of an account, for one more device. */
  start(accountId: string, origin: string) {
    return this.#answer(this.#newRefreshToken(randomUUID(), accountId), origin)
  }

  #page(call: Call): Answer {
    returnAddress(call)
    return {
      status: 200,
      body: signInPage(this.#accounts.open(), call.query),
      headers: {
        'content-type': 'text/html; charset=utf-8',
        'cache-control': 'no-store',
        // With "no-referrer", the browser would send no origin with this page's form.
        'referrer-policy': 'same-origin',
        // The answer to the form redirects to the app's port, which the browser checks as well.
        'content-security-policy':
          "default-src 'none'; style-src 'unsafe-inline'; form-action 'self' http://127.0.0.1:*",
      },
    }
  }

  #choose(call: Call): Answer {
    if (isFromAnotherSite(call)) throw refused(403, 'validation_failed', 'The form came from another site')
    const back = returnAddress(call)
    const chosen = new URLSearchParams(call.body.toString())
    if (chosen.has('cancel')) {
      back.searchParams.set('error', 'access_denied')
      back.searchParams.set('error_description', 'The user denied the request')
      return { status: 303, headers: { location: back.href } }
    }
    const email = chosen.get('email') ?? ''
    if (!/^[^\s@]+@[^\s@]+$/.test(email.trim())) throw refused(400, 'validation_failed', 'No e-mail address')

    const account = this.#accounts.signUp(email, chosen.get('name') ?? '')
    const code = randomUUID()
    this.#store.run(
      'INSERT INTO sign_in_codes (code, account_id, challenge, expires_at) VALUES (?, ?, ?, ?)',
      code,
      account.id,
      call.query.get('code_challenge') ?? '',
      Date.now() + CODE_LIFETIME_MS,
    )
    back.searchParams.set('code', code)
    return { status: 303, headers: { location: back.href } }
  }

  #signOut(call: Call): Answer {
    const account = this.#signedIn(call)
    if (call.query.get('scope') === 'local') this.#accounts.endSession(call.headers.authorization)
    else this.#accounts.endSessions(account.id)
    return { status: 204 }
  }

  #session(call: Call, origin: string) {
    const grant = call.query.get('grant_type')
    const sent = fields(call)
    if (grant === 'pkce') return this.#exchange(String(sent.auth_code), String(sent.code_verifier), origin)
    if (grant === 'refresh_token') return this.#refresh(String(sent.refresh_token), origin)
    throw refused(400, 'unsupported_grant_type', 'unsupported_grant_type')
  }

  #exchange(code: string, verifier: string, origin: string) {
    const flow = this.#store.get<{ account_id: string; challenge: string; expires_at: number }>(
      'DELETE FROM sign_in_codes WHERE code = ? RETURNING account_id, challenge, expires_at',
      code,
    )
    if (!flow) throw refused(404, 'flow_state_not_found', 'invalid flow state, no valid flow state found')
    if (flow.expires_at < Date.now()) throw refused(403, 'flow_state_expired', 'invalid flow state, expired')
    const challenge = createHash('sha256').update(verifier).digest('base64url')
    if (challenge !== flow.challenge) {
      const message = 'code challenge does not match previously saved code verifier'
      throw refused(400, 'bad_code_verifier', message)
    }
    return {
      ...this.start(flow.account_id, origin),
      provider_token: `google-access-${randomBytes(16).toString('hex')}`,
      provider_refresh_token: `google-refresh-${randomBytes(16).toString('hex')}`,
    }
  }

  #refresh(given: string, origin: string) {
    const find = (token: string) =>
      this.#store.get<RefreshToken>('SELECT * FROM refresh_tokens WHERE token = ?', token)
    const token = find(given)
    if (!token) {
      throw refused(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found')
    }
    if (!token.replaced_by) {
      const next = this.#newRefreshToken(token.session_id, token.account_id)
      this.#store.run(
        'UPDATE refresh_tokens SET replaced_by = ?, replaced_at = ? WHERE token = ?',
        next.token,
        Date.now(),
        given,
      )
      return this.#answer(next, origin)
    }
    const next = find(token.replaced_by)
    if (next && (!next.replaced_by || Date.now() - token.replaced_at! < REUSE_MS)) {
      return this.#answer(next, origin)
    }
    // Someone else has an old token of this session, so the whole session ends.
    this.#store.run('DELETE FROM refresh_tokens WHERE session_id = ?', token.session_id)
    throw refused(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used')
  }

  #newRefreshToken(sessionId: string, accountId: string): RefreshToken {
    const token = randomBytes(12).toString('base64url')
    this.#store.run(
      'INSERT INTO refresh_tokens (token, session_id, account_id) VALUES (?, ?, ?)',
      token,
      sessionId,
      accountId,
    )
    return { token, session_id: sessionId, account_id: accountId, replaced_by: null, replaced_at: null }
  }

  #answer(refresh: RefreshToken, origin: string) {
    const account = this.#accounts.get(refresh.account_id)!
    const { token, expiresAt } = this.#accounts.accessToken(account, refresh.session_id, origin)
    return {
      access_token: token,
      token_type: 'bearer',
      expires_in: this.#accounts.tokenLifetime,
      expires_at: expiresAt,
      refresh_token: refresh.token,
      user: userOf(account),
    }
  }

  #signedIn(call: Call): Account {
    const account = this.#accounts.of(call.headers.authorization)
    if (account === 'none') throw refused(401, 'no_authorization', 'This endpoint requires a Bearer token')
    if (account === 'expired') {
      throw refused(403, 'bad_jwt', 'invalid JWT: unable to parse or verify signature, token is expired')
    }
    if (account === 'invalid') {
      throw refused(403, 'bad_jwt', 'invalid JWT: unable to parse or verify signature')
    }
    return account
  }
}

function userOf({ id, email, name, created_at }: Account) {
  return {
    id,
    aud: 'authenticated',
    role: 'authenticated',
    email,
    phone: '',
    created_at,
    updated_at: created_at,
    app_metadata: { provider: 'google', providers: ['google'] },
    user_metadata: { email, email_verified: true, full_name: name, name },
    identities: [],
    is_anonymous: false,
  }
}

/** The address to which the browser is redirected: only ever a program on this machine. */
function returnAddress(call: Call): URL {
  const text = call.query.get('redirect_to') ?? ''
  const address = URL.canParse(text) ? new URL(text) : null
  if (address?.protocol !== 'http:' || address.hostname !== '127.0.0.1' || !address.port) {
    throw refused(400, 'validation_failed', 'redirect_to must be an address of this machine')
  }
  if (!call.query.get('code_challenge') || call.query.get('code_challenge_method') !== 's256') {
    throw refused(400, 'validation_failed', 'A PKCE code challenge of the method s256 is required')
  }
  return address
}

const refused = (status: number, code: string, message: string) =>
  new Refused(status, { code, message }, { 'x-supabase-api-version': '2024-01-01' })
