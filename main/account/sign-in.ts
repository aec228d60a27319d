import { randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { finished } from 'node:stream'
import type { Session } from '@supabase/supabase-js'
import { uiLocale } from '#shared/language/locale.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import { t } from '#shared/language/translate.ts'
import { AUTH_TIMEOUT_MS, ask, createBackEnd } from './back-end.ts'
import { type AuthConfig, validateAuthConfig } from './configuration.ts'
import { type AccountPrincipal, normalizeUserId } from './identity.ts'
import { SESSION_KEY } from './record.ts'

export const ACCOUNT_CALLBACK_PORT = 17330
const ATTEMPT_TIMEOUT_MS = 180_000

export interface AuthorizeResult {
  principal: AccountPrincipal
  sdkValues: { [SESSION_KEY]: string }
}

/** A failed sign-in whose message the user should read. */
export class AuthorizeError extends Error {
  override readonly name = 'AuthorizeError'
}

/** All failed checks give the same error, so that an attacker learns nothing from it. */
const failure = () => refusal('signInNotConfirmed')

let pending = false

/** One sign-in with Google in the system's browser, which answers on a loopback address. Writes nothing to disk. */
export async function authorizeAccount(
  rawConfig: AuthConfig,
  openUrl: (address: string) => Promise<void>,
  signal: AbortSignal,
  port = ACCOUNT_CALLBACK_PORT,
): Promise<AuthorizeResult> {
  const config = validateAuthConfig({
    ...rawConfig,
    powersyncUrl: rawConfig.powersyncUrl ?? '',
    apiUrl: rawConfig.apiUrl ?? '',
  })
  if (!config) throw refusal('signInIsNotConfigured')
  if (signal.aborted) throw refusal('signInWasCancelled')
  if (pending) throw refusal('signInIsAlreadyInProgress')
  pending = true
  try {
    return await attempt(config, openUrl, signal, port)
  } finally {
    pending = false
  }
}

function attempt(
  config: AuthConfig,
  openUrl: (address: string) => Promise<void>,
  signal: AbortSignal,
  port: number,
) {
  const { promise, resolve, reject } = Promise.withResolvers<AuthorizeResult>()
  const ended = new AbortController()
  const over = () => ended.signal.aborted
  const path = `/account/callback/${randomBytes(32).toString('hex')}`
  let host = ''
  let exchanging = false

  /** Only the first outcome counts. It is reported after the server has closed. */
  function finish(outcome: AuthorizeResult | Error) {
    if (over()) return
    clearTimeout(timer)
    signal.removeEventListener('abort', cancelled)
    ended.abort()
    memory.clear()
    server.close(() => (outcome instanceof Error ? reject(outcome) : resolve(outcome)))
    server.closeAllConnections()
  }
  const cancelled = () => finish(refusal('signInWasCancelled'))
  const timer = setTimeout(
    () => finish(new AuthorizeError(refusalText('signInTimedOutTryAgain'))),
    ATTEMPT_TIMEOUT_MS,
  )
  signal.addEventListener('abort', cancelled)

  const memory = new Map<string, string>()
  const client = createBackEnd(config, {
    storage: {
      getItem: key => memory.get(key) ?? null,
      setItem: (key, value) => void (over() || memory.set(key, value)),
      removeItem: key => void memory.delete(key),
    },
    autoRefreshToken: false,
    fetch: async (input, init) => {
      const signals = [ended.signal, AbortSignal.timeout(AUTH_TIMEOUT_MS), init?.signal].filter(
        s => s != null,
      )
      const limit = AbortSignal.any(signals)
      limit.throwIfAborted()
      const response = await ask(input, init, limit)
      limit.throwIfAborted()
      return response
    },
  })

  async function begin() {
    try {
      const { data, error } = await client.auth.signInWithOAuth({
        provider: 'google',
        options: {
          redirectTo: `http://${host}${path}`,
          skipBrowserRedirect: true,
          queryParams: { prompt: 'select_account' },
        },
      })
      if (over()) return
      if (error || !data.url || !isAuthorizationAddress(data.url, config.url)) return finish(failure())
      await openUrl(data.url).catch(() =>
        finish(new AuthorizeError(refusalText('couldNotOpenYourBrowserForSignIn'))),
      )
    } catch {
      finish(failure())
    }
  }

  async function exchange(code: string, response: ServerResponse) {
    exchanging = true
    try {
      const { data, error } = await client.auth.exchangeCodeForSession(code)
      if (over()) return
      if (error || !data.session) throw failure()
      const result = await confirm(data.session)
      if (over()) return
      respond(response, 200, () => finish(result))
    } catch {
      if (!over()) respond(response, 400, () => finish(failure()))
    }
  }

  /** The back end must confirm that the session belongs to the same user. */
  async function confirm(session: Session): Promise<AuthorizeResult> {
    const { data, error } = await client.auth.getUser(session.access_token)
    if (error || !data.user) throw failure()
    const userId = normalizeUserId(data.user.id)
    if (userId !== normalizeUserId(session.user.id)) throw failure()
    const { provider_token, provider_refresh_token, ...kept } = session
    return {
      principal: { authOrigin: config.url, userId, email: data.user.email ?? null },
      sdkValues: { [SESSION_KEY]: JSON.stringify({ ...kept, user: { ...data.user, id: userId } }) },
    }
  }

  const server = createServer((request, response) => {
    const [target, query = ''] = (request.url ?? '').split(/\?(.*)/s)
    if (target !== path) return respond(response, 404)
    const answer = isFromOurRedirect(request, host) && readCallback(query)
    if (!answer) return respond(response, 400)
    if (exchanging || over()) return respond(response, 409)
    if (answer.code) return void exchange(answer.code, response)
    respond(response, 400, () => finish(failure()))
  })
  server.on('error', () => finish(new AuthorizeError(refusalText('couldNotOpenTheSignInCallbackPort'))))
  server.listen(port, '127.0.0.1', () => {
    host = `127.0.0.1:${(server.address() as AddressInfo | null)?.port}`
    if (!over()) void begin()
  })

  return promise.finally(() => client.auth.dispose())
}

function isAuthorizationAddress(address: string, origin: string): boolean {
  const url = URL.parse(address)
  return (
    url?.origin === origin &&
    url.pathname === '/auth/v1/authorize' &&
    !url.username &&
    !url.password &&
    !url.hash
  )
}

function isFromOurRedirect(request: IncomingMessage, host: string): boolean {
  const hosts = request.rawHeaders.filter((name, index) => index % 2 === 0 && /^host$/i.test(name))
  return (
    request.method === 'GET' &&
    !request.url?.includes('#') &&
    request.headers.host === host &&
    hosts.length === 1
  )
}

/** The code, or an error of the back end; null for any other query. */
function readCallback(query: string): { code?: string } | null {
  const entries = [...new URLSearchParams(query)]
  const params = Object.fromEntries(entries)
  if (entries.length !== Object.keys(params).length) return null
  if (params.code !== undefined) {
    return entries.length === 1 && /^[\w.~-]{1,2048}$/.test(params.code) ? { code: params.code } : null
  }
  const known = entries.every(([name]) => /^error(_code|_description)?$/.test(name))
  return params.error && known ? {} : null
}

/** Answers the browser with a page of one sentence; `then` runs once it has been sent or the tab is closed. */
function respond(response: ServerResponse, status: number, then?: () => void): void {
  response.writeHead(status, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    'content-security-policy': "default-src 'none'",
    connection: 'close',
  })
  const text = t(status === 200 ? 'oauth.confirmed' : 'oauth.failed')
  if (then) finished(response, then)
  response.end(`<!doctype html><html lang="${uiLocale()}"><meta charset="utf-8"><p>${text}</p></html>`)
}
