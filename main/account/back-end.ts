import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { fieldsOf, isRecord, isText } from '#shared/records/reading.ts'
import type { AuthConfig } from './configuration.ts'
import { SESSION_KEY } from './record.ts'

/** How long a request to the sign-in service may take. */
export const AUTH_TIMEOUT_MS = 15_000

/** An upload is one transaction of any size, which is never split. */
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
 * Sends a request to the back end, which never redirects. A new session's expiry is set by this device's
 * clock, even if that is wrong.
 */
export async function ask(
  input: string | URL | Request,
  init: RequestInit | undefined,
  signal: AbortSignal,
): Promise<Response> {
  const response = await fetch(input, { ...init, redirect: 'error', signal })
  if (!response.ok || addressOf(input).pathname !== '/auth/v1/token') return response
  const session = fieldsOf(await response.json().catch(() => null))
  const { access_token, refresh_token, expires_in, user } = session
  // A proxy or a hotel's network may answer in place of the back end.
  if (![access_token, refresh_token, fieldsOf(user).id].every(isText) || !Number(expires_in))
    return unavailable()
  return Response.json({ ...session, expires_at: Math.floor(Date.now() / 1000) + Number(expires_in) })
}

export interface SessionWatch {
  /** The back end refuses to renew the session. */
  refused(): void
  /** An attempt to renew it got no usable answer. */
  lost(): void
  /** A new token in place of this one, which the server has refused; null when there is none. */
  renew(token: string): Promise<string | null>
}

/** Sends the client's requests. A request that can't be sent counts as "unavailable", which the client may retry. */
export const watchedFetch =
  ({ publishableKey }: AuthConfig, session: SessionWatch): typeof fetch =>
  async (input, init) => {
    const url = addressOf(input)
    const signingIn = url.pathname.startsWith('/auth/v1/')
    const token = new Headers(init?.headers).get('authorization')?.replace('Bearer ', '')
    // Without a session the client would send its public key, and the server would answer "not allowed".
    // Device sync would then discard the change.
    if (!signingIn && token === publishableKey) return unavailable()
    const send = (init?: RequestInit) => {
      const limit = AbortSignal.timeout(signingIn ? AUTH_TIMEOUT_MS : UPLOAD_TIMEOUT_MS)
      return ask(input, init, init?.signal ? AbortSignal.any([limit, init.signal]) : limit).catch(unavailable)
    }
    const response = await send(init)
    if (!signingIn) {
      const renewed = response.status === 401 && token && (await session.renew(token))
      if (!renewed || renewed === token) return response
      const headers = new Headers(init?.headers)
      headers.set('authorization', `Bearer ${renewed}`)
      return send({ ...init, headers })
    }
    if (response.ok) return response
    const renewing =
      url.pathname === '/auth/v1/token' && url.searchParams.get('grant_type') === 'refresh_token'
    const refused =
      [400, 401, 403].includes(response.status) && isRecord(await response.json().catch(() => null))
    if (renewing && !refused) {
      session.lost()
      // The client would discard the session after any other 4xx too, such as a rate limit.
      return unavailable()
    }
    if (renewing) session.refused()
    return new Response('{}', { status: response.status })
  }

const addressOf = (input: string | URL | Request) => new URL(input instanceof Request ? input.url : input)

const unavailable = () => new Response('{}', { status: 503 })
