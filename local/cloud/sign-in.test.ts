import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { folderForFile } from '#tests/support/test-folder.ts'
import { type Cloud, startCloud } from './cloud.ts'

const folder = folderForFile()
const received: string[] = []
const app = createServer((request, response) => {
  received.push(request.url ?? '')
  response.end()
})
let cloud: Cloud
let callback: string

beforeAll(async () => {
  cloud = await startCloud({ folder })
  await new Promise<void>(done => {
    app.listen(0, '127.0.0.1', done)
  })
  callback = `http://127.0.0.1:${(app.address() as AddressInfo).port}/callback`
})
afterAll(async () => {
  app.close()
  await cloud.stop()
})

function client(): SupabaseClient {
  const kept = new Map<string, string>()
  return createClient(cloud.config.url, cloud.config.publishableKey, {
    auth: {
      flowType: 'pkce',
      autoRefreshToken: false,
      storage: {
        getItem: key => kept.get(key) ?? null,
        setItem: (key, value) => void kept.set(key, value),
        removeItem: key => void kept.delete(key),
      },
    },
  })
}

async function authorizationAddress(auth: SupabaseClient['auth']): Promise<string> {
  const { data } = await auth.signInWithOAuth({
    provider: 'google',
    options: { redirectTo: callback, skipBrowserRedirect: true, queryParams: { prompt: 'select_account' } },
  })
  return data.url!
}

async function signedIn(email = 'haneul@example.com', name = '김하늘') {
  const supabase = client()
  await cloud.chooseAccount(await authorizationAddress(supabase.auth), email, name)
  const code = new URL(received.at(-1)!, callback).searchParams.get('code')!
  const { data, error } = await supabase.auth.exchangeCodeForSession(code)
  return { supabase, code, session: data.session!, error }
}

test('the user picks an account in the browser, and the client exchanges the code for a session', async () => {
  const { supabase, session } = await signedIn()
  expect(session.user).toMatchObject({
    email: 'haneul@example.com',
    user_metadata: { full_name: '김하늘' },
  })
  // The real service also returns Google's tokens, which the client must not store.
  expect(session.provider_token).toBeTruthy()
  const { data } = await supabase.auth.getUser(session.access_token)
  expect(data.user?.id).toBe(session.user.id)
  expect(await supabase.rpc('orvanel_account_status')).toMatchObject({ data: { closed: false }, error: null })

  const again = await signedIn('Haneul@Example.com')
  expect(again.session.user.id).toBe(session.user.id)
})

test('the page lists the existing accounts, and escapes their names', async () => {
  cloud.account('kim@example.com', '<b onclick="x">&')
  const page = await (await fetch(await authorizationAddress(client().auth))).text()
  expect(page).toContain('&#60;b onclick=&#34;x&#34;&#62;&#38;')
  expect(page).not.toContain('<b onclick')
})

test('a sign-in cancelled in the browser reaches the app as an error', async () => {
  const address = await authorizationAddress(client().auth)
  await fetch(address, { method: 'POST', body: new URLSearchParams({ cancel: '1' }) })
  expect(received.at(-1)).toContain('error=access_denied')
})

test.each(['https://127.0.0.1:17330/x', 'http://example.com:17330/x', 'http://127.0.0.1/x', ''])(
  'a code never goes to %j',
  async target => {
    const address = new URL(await authorizationAddress(client().auth))
    address.searchParams.set('redirect_to', target)
    const answer = await fetch(address, { method: 'POST', body: new URLSearchParams({ email: 'a@b.c' }) })
    expect(answer.status).toBe(400)
  },
)

test('a code works once, and only for the client that asked for it', async () => {
  const { code } = await signedIn()
  const thief = client()
  await authorizationAddress(thief.auth)
  expect((await thief.auth.exchangeCodeForSession(code)).error?.code).toBe('flow_state_not_found')

  await cloud.chooseAccount(await authorizationAddress(client().auth), 'haneul@example.com')
  const fresh = new URL(received.at(-1)!, callback).searchParams.get('code')!
  await authorizationAddress(thief.auth)
  expect((await thief.auth.exchangeCodeForSession(fresh)).error?.code).toBe('bad_code_verifier')
})

test('a session is refreshed, survives a lost answer, and ends when an old token is used again', async () => {
  const { supabase, session } = await signedIn()
  const lost = cloud.faults.dropAnswer('/auth/v1/token')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await supabase.auth.refreshSession()
  await lost
  const renewed = await client().auth.refreshSession({ refresh_token: session.refresh_token })
  expect(renewed.error).toBeNull()

  cloud.endSessions('haneul@example.com')
  const refused = await client().auth.refreshSession({ refresh_token: renewed.data.session!.refresh_token })
  expect(refused.error).toMatchObject({ status: 400, code: 'refresh_token_not_found' })
})

test('an expired token gets another answer than a missing one', async () => {
  const { supabase } = await signedIn()
  cloud.expireTokens('haneul@example.com')
  expect((await supabase.rpc('orvanel_account_status')).error?.code).toBe('PGRST303')
  expect((await client().rpc('orvanel_account_status')).error?.code).toBe('42501')
})

test('a form on another site can’t sign anyone in', async () => {
  const answer = await fetch(await authorizationAddress(client().auth), {
    method: 'POST',
    headers: { origin: 'https://elsewhere.example' },
    body: new URLSearchParams({ email: 'haneul@example.com' }),
    redirect: 'manual',
  })
  expect(answer.status).toBe(403)
})
