import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import type { AuthConfig } from './configuration.ts'
import { SESSION_KEY } from './record.ts'

/** How long a request to the sign-in service may take. */
export const AUTH_TIMEOUT_MS = 15_000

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
