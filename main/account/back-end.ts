import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import type { AuthConfig } from './configuration.ts'
import { SESSION_KEY } from './record.ts'

/** How long a request to the sign-in service may take. */
export const AUTH_TIMEOUT_MS = 15_000

/** One upload is one transaction of any size, and it is never split. */
const UPLOAD_TIMEOUT_MS = 120_000

export interface BackEndOptions {
  storage: {
    getItem(key: string): string | null
    setItem(key: string, value: string): void
    removeItem(key: string): void
  }
  autoRefreshToken: boolean
  fetch: typeof fetch
}

/** A client of the hosted back end: sign-in with PKCE, the session kept in `storage`. */
export const createBackEnd = (
  config: AuthConfig,
  { storage, autoRefreshToken, fetch }: BackEndOptions,
): SupabaseClient =>
  createClient(config.url, config.publishableKey, {
    auth: {
      storage,
      storageKey: SESSION_KEY,
      flowType: 'pkce',
      persistSession: true,
      detectSessionInUrl: false,
      autoRefreshToken,
    },
    global: { fetch },
  })

/**
 * Sends the client's requests. What doesn't get through counts as "unavailable", which the client may retry;
 * `renewal` hears of a session that the back end refuses to renew, and of each attempt that settles nothing.
 */
export const watchedFetch =
  ({ publishableKey }: AuthConfig, renewal: { refused(): void; lost(): void }): typeof fetch =>
  async (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input)
    const signingIn = url.pathname.startsWith('/auth/v1/')
    // Without a session the client would send its public key, and the server would answer "not allowed": for
    // device sync that is a reason to give the change up.
    const anonymous = new Headers(init?.headers).get('authorization') === `Bearer ${publishableKey}`
    if (!signingIn && anonymous) return unavailable()
    const limit = AbortSignal.timeout(signingIn ? AUTH_TIMEOUT_MS : UPLOAD_TIMEOUT_MS)
    const signal = init?.signal ? AbortSignal.any([limit, init.signal]) : limit
    const response = await fetch(input, { ...init, redirect: 'error', signal }).catch(unavailable)
    if (!signingIn || response.ok) return response
    const renewing =
      url.pathname === '/auth/v1/token' && url.searchParams.get('grant_type') === 'refresh_token'
    if (renewing && ![400, 401, 403].includes(response.status)) {
      renewal.lost()
      // The client would give the session up for any other 4xx too, a rate limit for one.
      return unavailable()
    }
    if (renewing) renewal.refused()
    return new Response('{}', { status: response.status })
  }

const unavailable = () => new Response('{}', { status: 503 })
