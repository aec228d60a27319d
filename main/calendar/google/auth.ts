import { refusalText } from '#shared/language/refusal.ts'
import type { Fetch } from './addresses.ts'
import type { TokenSource } from './http.ts'
import {
  type GoogleClient,
  grantedScopes,
  OAuthError,
  refreshAccessToken,
  type TokenResponse,
} from './oauth.ts'

export const RECONNECT_NEEDED = refusalText('theGoogleConnectionExpiredConnectAgain')

/** A token is refreshed this long before it expires. */
const REFRESH_MARGIN_MS = 60_000

/** OAuth errors of a refresh that end the grant: it was revoked, or belongs to another client. */
const LOST = ['invalid_grant', 'unauthorized_client']

/** Holds one grant: refreshes its access token, and deletes it when Google has revoked it. */
export class GoogleAuth implements TokenSource {
  private readonly client: GoogleClient
  private readonly store: TokenStore
  private readonly fetch: Fetch
  private readonly onAuthLost: (() => void) | undefined
  private token: GoogleToken | null

  constructor(client: GoogleClient, store: TokenStore, fetch: Fetch, onAuthLost?: () => void) {
    this.client = client
    this.store = store
    this.fetch = fetch
    this.onAuthLost = onAuthLost
    const stored = store.load()
    // Google refuses to refresh a grant of another OAuth client, so it counts as lost.
    const isForeign = stored?.clientId !== undefined && stored.clientId !== client.clientId
    this.token = isForeign ? null : stored
  }

  isConnected(): boolean {
    return this.token !== null
  }

  hasScope(scope: string): boolean {
    return this.token?.scopes?.includes(scope) ?? false
  }

  /** Replaces the grant with that of a new consent. */
  adoptTokens(tokens: TokenResponse): void {
    if (!tokens.refresh_token) throw new OAuthError(refusalText('googleNoRefreshToken'))
    this.hold(tokens, { refreshToken: tokens.refresh_token })
  }

  disconnect(): void {
    this.token = null
    this.store.clear()
  }

  async accessToken(force = false): Promise<string> {
    const held = this.token
    if (!held) throw new Error(RECONNECT_NEEDED)
    if (!force && Date.now() < held.expiresAt - REFRESH_MARGIN_MS) return held.accessToken

    // The answer is about the grant that sent the request; a new one may have replaced it meanwhile.
    let tokens: TokenResponse
    try {
      tokens = await refreshAccessToken(this.client, held.refreshToken, this.fetch)
    } catch (error) {
      if (this.token !== held) return this.accessToken()
      if (!(error instanceof OAuthError && LOST.includes(error.code ?? ''))) throw error
      this.disconnect()
      this.onAuthLost?.()
      throw new Error(RECONNECT_NEEDED)
    }
    if (this.token !== held) return this.accessToken()
    this.hold(tokens, held)
    return tokens.access_token
  }

  /** `kept` supplies the values that the answer omits. */
  private hold(tokens: TokenResponse, kept: Pick<GoogleToken, 'refreshToken' | 'scopes'>): void {
    const scopes = grantedScopes(tokens) ?? kept.scopes
    const token: GoogleToken = {
      refreshToken: tokens.refresh_token ?? kept.refreshToken,
      accessToken: tokens.access_token,
      expiresAt: Date.now() + tokens.expires_in * 1000,
      clientId: this.client.clientId,
      ...(scopes && { scopes }),
    }
    this.store.save(token)
    this.token = token
  }
}

export interface GoogleToken {
  refreshToken: string
  accessToken: string
  /** In milliseconds since the epoch. */
  expiresAt: number
  /** The OAuth client that it was granted to; absent in one stored by an earlier version. */
  clientId?: string
  /** Absent when Google never named them. */
  scopes?: string[]
}

export interface TokenStore {
  load(): GoogleToken | null
  save(token: GoogleToken): void
  clear(): void
}
