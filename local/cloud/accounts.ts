import { randomUUID } from 'node:crypto'
import type { Store } from './store.ts'
import { bearer, isClaims, makeToken, readToken } from './tokens.ts'

export interface Account {
  id: string
  email: string
  name: string
  created_at: string
  closed: number
  tokens_valid_from: number
}

export type TokenState = 'none' | 'invalid' | 'expired'

const seconds = () => Math.floor(Date.now() / 1000)

/** The accounts of this cloud, and their access tokens. */
export class Accounts {
  /** The lifetime of a new access token in seconds. */
  tokenLifetime = 3600
  readonly #store: Store

  constructor(store: Store) {
    this.#store = store
  }

  open(): Account[] {
    return this.#store.all<Account>('SELECT * FROM accounts WHERE closed = 0 ORDER BY created_at, email')
  }

  get(id: string): Account | undefined {
    return this.#store.get<Account>('SELECT * FROM accounts WHERE id = ?', id)
  }

  /** The open account of an e-mail address; created if there is none. */
  signUp(email: string, name: string): Account {
    const key = email.trim().toLowerCase()
    this.#store.run(
      'INSERT INTO accounts (id, email, name, created_at) VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING',
      randomUUID(),
      key,
      name.trim() || key.split('@')[0]!,
      new Date().toISOString(),
    )
    return this.#store.get<Account>('SELECT * FROM accounts WHERE email = ? AND closed = 0', key)!
  }

  close(id: string) {
    this.#store.run('UPDATE accounts SET closed = 1 WHERE id = ?', id)
  }

  accessToken(account: Account, sessionId: string, issuer: string) {
    const now = seconds()
    const expiresAt = now + this.tokenLifetime
    const token = makeToken(
      {
        iss: `${issuer}/auth/v1`,
        sub: account.id,
        aud: 'authenticated',
        role: 'authenticated',
        iat: now,
        exp: expiresAt,
        email: account.email,
        session_id: sessionId,
        issued_ms: Date.now(),
      },
      this.#store.secret,
    )
    return { token, expiresAt }
  }

  /** The account to which a request's access token belongs. */
  of(authorization: string | undefined): Account | TokenState {
    const token = bearer(authorization)
    if (!token) return 'none'
    const claims = readToken(token, this.#store.secret)
    if (!isClaims(claims)) return 'invalid'
    const account = this.get(claims.sub)
    if (!account) return 'invalid'
    return claims.exp <= seconds() || Number(claims.issued_ms) <= account.tokens_valid_from
      ? 'expired'
      : account
  }

  /** Makes every access token issued so far count as expired; the sessions can still request new ones. */
  expireTokens(id: string) {
    this.#store.run('UPDATE accounts SET tokens_valid_from = ? WHERE id = ?', Date.now(), id)
  }

  /** Ends every session: its next refresh is refused. */
  endSessions(id: string) {
    this.#store.run('DELETE FROM refresh_tokens WHERE account_id = ?', id)
  }

  /** Ends the one session that an access token belongs to. */
  endSession(authorization: string | undefined) {
    const claims = readToken(bearer(authorization), this.#store.secret)
    if (!isClaims(claims)) return
    this.#store.run('DELETE FROM refresh_tokens WHERE session_id = ?', String(claims.session_id))
  }
}
