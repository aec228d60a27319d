import { randomBytes } from 'node:crypto'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { finished } from 'node:stream'
import { pageLocale, type UiLanguage } from '#shared/language/locale.ts'
import { refusalText } from '#shared/language/refusal.ts'
import { translate } from '#shared/language/translate.ts'
import type { GoogleAccess } from './addresses.ts'
import {
  buildAuthUrl,
  exchangeCode,
  type GoogleOAuthConfig,
  OAuthError,
  pkcePair,
  type TokenResponse,
} from './oauth.ts'

const CONSENT_TIMEOUT_MS = 180_000

/** One consent in the user's browser; a server on the loopback interface receives the redirect. Stores nothing. */
export async function authorizeViaLoopback(
  config: GoogleOAuthConfig,
  google: GoogleAccess,
  { timeoutMs = CONSENT_TIMEOUT_MS, signal }: { timeoutMs?: number; signal?: AbortSignal } = {},
): Promise<TokenResponse> {
  signal?.throwIfAborted()
  const { promise, resolve, reject } = Promise.withResolvers<TokenResponse>()
  const { verifier, challenge } = pkcePair()
  const state = randomBytes(16).toString('base64url')
  const attempt = new AbortController()
  let redirectUri = ''
  let taken = false

  async function receive(query: URLSearchParams, response: ServerResponse, language: UiLanguage) {
    try {
      const code = readCode(query, state)
      const tokens = await exchangeCode(config, code, verifier, redirectUri, google.fetch, attempt.signal)
      showResult(response, language, true, () => resolve(tokens))
    } catch (error) {
      const failure = error instanceof Error ? error : new OAuthError(refusalText('googleNotConfirmed'))
      showResult(response, language, false, () => reject(failure))
    }
  }

  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '', redirectUri)
    if (request.method !== 'GET' || url?.pathname !== '/callback') return response.writeHead(404).end()
    if (taken) return response.writeHead(409).end()
    taken = true
    return receive(url.searchParams, response, pageLocale(request.headers['accept-language']))
  })
  server.on('error', reject)
  server.listen({ port: 0, host: '127.0.0.1', signal: attempt.signal }, () => {
    if (attempt.signal.aborted) return
    redirectUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`
    Promise.try(() => google.openUrl(buildAuthUrl(config, redirectUri, challenge, state))).catch(() =>
      reject(new OAuthError(refusalText('couldNotOpenTheBrowserForGoogleSignIn'))),
    )
  })

  const timer = setTimeout(() => reject(new OAuthError(refusalText('signInTimedOutTryAgain'))), timeoutMs)
  signal?.addEventListener('abort', () => reject(signal.reason), { signal: attempt.signal })
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    // Closes the server, ends a running exchange and removes the listener.
    attempt.abort()
    server.closeAllConnections()
  }
}

function readCode(query: URLSearchParams, state: string): string {
  if (query.get('state') !== state) throw new OAuthError(refusalText('googleState'))
  const error = query.get('error')
  if (error !== null) throw new OAuthError(refusalText('googleAnswered', { error }), error)
  const code = query.get('code')
  if (!code) throw new OAuthError(refusalText('googleNoCode'))
  return code
}

/** `then` runs once the page has been sent or its tab is closed. */
function showResult(
  response: ServerResponse,
  language: UiLanguage,
  confirmed: boolean,
  then: () => void,
): void {
  const text = translate(
    language,
    confirmed
      ? 'oauth.googleAuthenticationConfirmedCheckTheConnectionResultInOrvanel'
      : 'oauth.connectionFailedReturnToTheAppAndTryAgain',
  )
  finished(response, then)
  response
    .writeHead(confirmed ? 200 : 400, {
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-store',
    })
    .end(
      `<!doctype html><html lang="${language}"><meta charset="utf-8">` +
        `<p style="margin:40vh 2em 0;text-align:center;font:1rem system-ui">${text}</p></html>`,
    )
}
