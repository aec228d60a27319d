import { readFileSync } from 'node:fs'
import { refusal } from '#shared/language/refusal.ts'
import { normalizeAuthOrigin } from './identity.ts'

/** The servers that the app talks to. */
export interface AuthConfig {
  url: string
  publishableKey: string
  /** Null when device sync isn't configured. */
  powersyncUrl: string | null
  /** Needed for suggestions, cloud pictures, account deletion and the calendar on the server. */
  apiUrl?: string
}

/** Set by the bundler for a release; a development build has none. */
declare const ORVANEL_AUTH_CONFIG: AuthConfig | undefined

/** The configuration of this build or, in development, of the environment. */
export function chooseAuthConfig(development: boolean, env = process.env): AuthConfig | null {
  if (typeof ORVANEL_AUTH_CONFIG !== 'undefined') return ORVANEL_AUTH_CONFIG
  if (!development) return null
  try {
    return validateAuthConfig({
      url: env.ORVANEL_SUPABASE_URL ?? '',
      publishableKey: env.ORVANEL_SUPABASE_PUBLISHABLE_KEY ?? '',
      powersyncUrl: env.ORVANEL_POWERSYNC_URL ?? '',
      apiUrl: env.ORVANEL_API_URL ?? '',
    })
  } catch {
    console.error('[orvanel] 회원 로그인 설정을 확인하세요')
    return null
  }
}

export function validateAuthConfig(raw: Record<keyof AuthConfig, string>): AuthConfig | null {
  const url = raw.url && normalizeAuthOrigin(raw.url)
  if (raw.publishableKey && !isPublicKey(raw.publishableKey, url)) {
    throw refusal('publishableKey')
  }
  const powersyncUrl = raw.powersyncUrl ? normalizeAuthOrigin(raw.powersyncUrl) : null
  const apiUrl = raw.apiUrl ? normalizeAuthOrigin(raw.apiUrl) : undefined
  if (!url || !raw.publishableKey) return null
  return { url, publishableKey: raw.publishableKey, powersyncUrl, ...(apiUrl && { apiUrl }) }
}

/** A back end on this machine may still use the older kind of public key, a token for the role "anon". */
function isPublicKey(key: string, url: string): boolean {
  if (/^sb_publishable_[\w-]+$/.test(key)) return true
  if (!url.startsWith('http://127.0.0.1:') || !/^[\w-]+\.[\w-]+\.[\w-]+$/.test(key)) return false
  try {
    return JSON.parse(Buffer.from(key.split('.')[1]!, 'base64url').toString()).role === 'anon'
  } catch {
    return false
  }
}

/** Adds the variables of `.env` files to the environment; variables that are already set stay. */
export function loadDotEnv(paths: string[], env = process.env): void {
  for (const path of paths) {
    let text: string
    try {
      text = readFileSync(path, 'utf8')
    } catch {
      continue
    }
    for (const line of text.split('\n')) {
      const [, name, value] = /^\s*([A-Za-z_]\w*)\s*=(.*)$/s.exec(line) ?? []
      if (name === undefined || value === undefined || name in env) continue
      env[name] = value.trim().replace(/^["']/, '').replace(/["']$/, '')
    }
  }
}
