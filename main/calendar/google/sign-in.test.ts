import { linkSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { type ConsentChoices, type Google, startGoogle } from '#local/google/google.ts'
import { memoryTokenStore } from '#tests/support/device-calendar.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { CALENDAR_API, CONSENT_URL, googleAddress, googleFetch, standInOrigin } from './addresses.ts'
import { GoogleAuth, RECONNECT_NEEDED } from './auth.ts'
import { GoogleHttp } from './http.ts'
import { authorizeViaLoopback } from './loopback.ts'
import { EVENTS_SCOPE, SCOPES } from './oauth.ts'
import { CALENDAR_LIST_PATH } from './paths.ts'
import { EncryptedTokenStore } from './token-store.ts'

let google: Google
beforeEach(async () => {
  google = await startGoogle()
})
afterEach(() => google.stop())

describe('a consent', () => {
  function begin(options: { timeoutMs?: number; signal?: AbortSignal } = {}) {
    const opened = Promise.withResolvers<string>()
    const access = { fetch: google.fetch, openUrl: async (address: string) => opened.resolve(address) }
    const tokens = authorizeViaLoopback({ ...google.client, scopes: SCOPES }, access, options)
    // Handles a rejection that comes before the test awaits this promise.
    tokens.catch(() => {})
    const callback = opened.promise.then(address => new URL(address).searchParams.get('redirect_uri')!)
    return { tokens, address: opened.promise, callback }
  }

  test('takes one callback, whatever else the browser requests, and closes its port', async () => {
    const { tokens, address, callback } = begin()
    expect((await fetch(new URL('/favicon.ico', await callback))).status).toBe(404)
    expect((await fetch(await callback, { method: 'POST' })).status).toBe(404)
    const exchange = google.faults.hold('/token')
    const page = google.consent(await address)
    const goOn = await exchange
    expect((await fetch(`${await callback}?code=other`)).status).toBe(409)
    goOn()

    expect(await (await page).text()).toContain('Google 인증을 확인했습니다')
    expect((await tokens).scope?.split(' ').sort()).toEqual(SCOPES)
    await expect(fetch(await callback)).rejects.toThrow()
  })

  test.each<[ConsentChoices, string]>([
    [{ state: 'forged' }, 'state가 일치하지 않습니다'],
    [{ refuse: true }, 'Google 응답: access_denied'],
  ])('fails after %o without asking for tokens', async (choices, message) => {
    const { tokens, address } = begin()
    const page = await google.consent(await address, choices)
    expect([page.status, await page.text()]).toEqual([400, expect.stringContaining('연결에 실패했습니다')])
    await expect(tokens).rejects.toThrow(message)
    expect(google.requests.map(({ path }) => path)).not.toContain('/token')
  })

  test('on a server is answered in the browser’s language', async () => {
    const headers = { 'accept-language': 'en-GB,en;q=0.9' }
    const page = await fetch(await begin().callback, { headers })
    expect(await page.text()).toContain('<html lang="en-GB"')
  })

  test('fails with the reason of a cancellation during the exchange', async () => {
    const abort = new AbortController()
    const { tokens, address } = begin({ signal: abort.signal })
    const exchange = google.faults.hold('/token')
    const page = google.consent(await address).catch(() => 'closed')
    const goOn = await exchange
    abort.abort(new Error('그만'))
    goOn()
    await expect(tokens).rejects.toThrow('그만')
    expect(await page).toBe('closed')
  })

  test('fails when nobody answers, or no browser opens', async () => {
    await expect(begin({ timeoutMs: 1 }).tokens).rejects.toThrow('로그인 대기 시간이 지났습니다')
    const access = { fetch: google.fetch, openUrl: () => Promise.reject(new Error('no browser')) }
    await expect(authorizeViaLoopback({ ...google.client, scopes: SCOPES }, access)).rejects.toThrow(
      'Google 로그인 브라우저를 열 수 없습니다',
    )
  })
})

describe('a grant', () => {
  function hold(lifetime = 3600) {
    const [store, lost] = [memoryTokenStore(), vi.fn()]
    const auth = new GoogleAuth(google.client, store, googleFetch(google.origin), lost)
    const tokens = google.grant()
    auth.adoptTokens({ ...tokens, expires_in: lifetime })
    return { auth, store, lost, tokens }
  }

  test('is refreshed in its last minute, and keeps its refresh token', async () => {
    const fresh = hold(120)
    expect(await fresh.auth.accessToken()).toBe(fresh.tokens.access_token)
    const { auth, store, tokens } = hold(59)
    const accessToken = await auth.accessToken()
    expect(accessToken).not.toBe(tokens.access_token)
    expect(store.load()).toMatchObject({ accessToken, refreshToken: tokens.refresh_token })
    expect(auth.hasScope(EVENTS_SCOPE)).toBe(true)
  })

  test('survives being offline and a broken answer, but not a revocation', async () => {
    const { auth, store, lost, tokens } = hold(0)
    google.offline = true
    await expect(auth.accessToken()).rejects.toThrow('Google에 연결하지 못했습니다')
    google.offline = false
    google.faults.refuse('/token', 200, {})
    await expect(auth.accessToken()).rejects.toThrow('token endpoint HTTP 200')
    expect(store.load()?.accessToken).toBe(tokens.access_token)

    google.revoke()
    await expect(auth.accessToken()).rejects.toThrow(RECONNECT_NEEDED)
    expect([store.load(), auth.isConnected(), lost.mock.calls.length]).toEqual([null, false, 1])
  })

  test('adopted during a refresh is kept when the old one turns out revoked', async () => {
    const { auth, lost } = hold(0)
    google.revoke()
    const refresh = google.faults.hold('/token')
    const token = auth.accessToken()
    const goOn = await refresh
    const next = google.grant()
    auth.adoptTokens(next)
    goOn()
    expect(await token).toBe(next.access_token)
    expect(lost).not.toHaveBeenCalled()
  })

  test('repeats a request once after a 401, and not again', async () => {
    const http = new GoogleHttp(hold().auth, google.fetch)
    google.expireTokens()
    expect(await http.list(CALENDAR_LIST_PATH)).toHaveLength(1)
    expect(google.requests.map(({ status }) => status)).toEqual([401, 200, 200])

    for (let i = 0; i < 2; i++) google.faults.refuse(/calendarList/, 401, { error: { message: 'No' } })
    await expect(http.list(CALENDAR_LIST_PATH)).rejects.toMatchObject({ status: 401, message: 'No' })
  })
})

test('a token file is encrypted, private, and replaced instead of overwritten', () => {
  const folder = folderForTest()
  const file = join(folder, 'google-token.bin')
  const store = new EncryptedTokenStore(file)
  const token = { refreshToken: 'the-secret', accessToken: 'first', expiresAt: 1 }
  store.save(token)
  expect(readFileSync(file, 'latin1')).not.toContain('the-secret')
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600)

  // A hard link to the old file shows whether its bytes were changed.
  linkSync(file, join(folder, 'old'))
  store.save({ ...token, accessToken: 'second' })
  expect([new EncryptedTokenStore(join(folder, 'old')).load(), store.load()?.accessToken]).toEqual([
    token,
    'second',
  ])
  writeFileSync(file, 'damaged')
  expect(store.load()).toBeNull()
  store.clear()
  expect(readdirSync(folder)).toEqual(['old'])
})

test("only Google's addresses go to the stand-in, and none in a release", () => {
  const env = { ORVANEL_GOOGLE_ORIGIN: 'http://127.0.0.1:9' }
  const addresses = [
    `${CONSENT_URL}?state=a%20b`,
    `${CALENDAR_API}/calendars/a%40b`,
    'https://example.com/token',
  ]
  expect(addresses.map(address => googleAddress(address, standInOrigin(true, env)))).toEqual([
    'http://127.0.0.1:9/o/oauth2/v2/auth?state=a%20b',
    'http://127.0.0.1:9/calendar/v3/calendars/a%40b',
    'https://example.com/token',
  ])
  expect(addresses.map(address => googleAddress(address, standInOrigin(false, env)))).toEqual(addresses)
})
