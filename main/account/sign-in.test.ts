import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { type Cloud, startCloud } from '#local/cloud/cloud.ts'
import { folderForFile } from '#tests/support/test-folder.ts'
import { authorizeAccount } from './sign-in.ts'

const folder = folderForFile()
let cloud: Cloud
beforeAll(async () => {
  cloud = await startCloud({ folder })
})
afterAll(async () => {
  await cloud.stop()
})

let giveUp = async () => {}
afterEach(() => giveUp())

/** Begins to sign in, until the browser shows the page. */
async function begin() {
  const attempt = new AbortController()
  const shown = Promise.withResolvers<string>()
  const result = authorizeAccount(cloud.config, async url => shown.resolve(url), attempt.signal, 0)
  result.catch(shown.reject)
  giveUp = async () => {
    attempt.abort()
    await result.catch(() => {})
  }
  const page = await shown.promise
  const callback = new URL(page).searchParams.get('redirect_to')!
  return { attempt, result, page, callback }
}

/** The callback's status for a request made by hand. */
function ask(callback: string, query: string, options: { method?: string; headers?: string[] } = {}) {
  const { promise, resolve, reject } = Promise.withResolvers<number>()
  const url = new URL(callback)
  request(
    { host: url.hostname, port: url.port, path: url.pathname + query, setHost: !options.headers, ...options },
    response => resolve(response.resume().statusCode!),
  )
    .on('error', reject)
    .end()
  return promise
}

test('the user picked in the browser is signed in, without Google’s tokens', async () => {
  const { result, page } = await begin()
  const answer = await cloud.chooseAccount(page, 'kim@example.com', '김하늘')
  expect(answer.status).toBe(200)
  expect(await answer.text()).toContain('오르바넬 로그인을 확인했습니다')

  const { principal, sdkValues } = await result
  const { id } = cloud.account('kim@example.com')
  expect(principal).toEqual({ authOrigin: cloud.config.url, userId: id, email: 'kim@example.com' })
  const session = JSON.parse(sdkValues['orvanel-auth'])
  expect(session.user.id).toBe(id)
  expect(Object.keys(session).filter(key => key.startsWith('provider'))).toEqual([])
})

test('requests that are no answer of the back end change nothing', async () => {
  const { result, page, callback } = await begin()
  const host = new URL(callback).host
  expect(await ask(callback.slice(0, -1), '?code=x')).toBe(404)
  const refused = [
    ask(callback, ''),
    ask(callback, '?code=a&code=b'),
    ask(callback, '?code=a&state=b'),
    ask(callback, `?code=${'a'.repeat(2049)}`),
    ask(callback, '?error='),
    ask(callback, '?error=x&next=y'),
    ask(callback, '?code=x', { method: 'POST' }),
    ask(callback, '?code=x', { headers: ['Host', host.replace('127.0.0.1', 'localhost')] }),
    ask(callback, '?code=x', { headers: ['Host', host, 'Host', host] }),
  ]
  expect(await Promise.all(refused)).toEqual(refused.map(() => 400))

  await cloud.chooseAccount(page, 'kim@example.com')
  expect((await result).principal.email).toBe('kim@example.com')
})

test('a second answer during the exchange is refused', async () => {
  const { result, page, callback } = await begin()
  const exchanging = cloud.faults.hold('/auth/v1/token')
  const first = cloud.chooseAccount(page, 'kim@example.com')
  const goOn = await exchanging
  expect(await ask(callback, '?code=x')).toBe(409)
  goOn()
  expect((await first).status).toBe(200)
  await result
})

test('the sign-in succeeds even if the tab is closed before it gets its answer', async () => {
  const { result, page, callback } = await begin()
  const exchanging = cloud.faults.hold('/auth/v1/token')
  const body = new URLSearchParams({ email: 'kim@example.com' })
  const { headers } = await fetch(page, { method: 'POST', body, redirect: 'manual' })
  const tab = request(headers.get('location')!).on('error', () => {})
  tab.end()
  const goOn = await exchanging
  tab.destroy()
  await ask(callback, '') // once this is answered, the app knows that the tab was closed
  goOn()
  expect((await result).principal.email).toBe('kim@example.com')
})

test.each([
  ['the user says no', '?error=access_denied&error_description=no'],
  ['the code is not known', '?code=made-up'],
])('when %s, the sign-in fails and says so in the browser', async (_, query) => {
  const { result, callback } = await begin()
  const failed = expect(result).rejects.toThrow(
    '로그인을 확인하지 못했습니다. 앱으로 돌아가 다시 시도하세요.',
  )
  const answer = await fetch(callback + query)
  expect(answer.status).toBe(400)
  expect(await answer.text()).toContain('로그인을 확인하지 못했습니다')
  await failed
})

test('a session is refused if the back end names another user', async () => {
  const { result, page } = await begin()
  const failed = expect(result).rejects.toThrow('로그인을 확인하지 못했습니다')
  void cloud.faults.refuse('/auth/v1/user', 200, { id: cloud.account('lee@example.com').id })
  expect((await cloud.chooseAccount(page, 'kim@example.com')).status).toBe(400)
  await failed
})

test('the error says whether the browser did not open or did not answer in three minutes', async () => {
  const signIn = (open: () => Promise<void>) =>
    authorizeAccount(cloud.config, open, new AbortController().signal, 0)
  await expect(signIn(() => Promise.reject(new Error('none')))).rejects.toMatchObject({
    name: 'AuthorizeError',
    message: '로그인 브라우저를 열 수 없습니다',
  })
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await expect(signIn(async () => void vi.advanceTimersByTime(180_000))).rejects.toMatchObject({
    name: 'AuthorizeError',
    message: '로그인 대기 시간이 지났습니다',
  })
})

test('a sign-in can be cancelled, and only one runs at a time', async () => {
  const { attempt, result } = await begin()
  const other = authorizeAccount(cloud.config, async () => {}, new AbortController().signal, 0)
  await expect(other).rejects.toThrow('이미 로그인하고 있습니다')
  const cancelled = expect(result).rejects.toThrow('로그인을 취소했습니다')
  attempt.abort()
  await cancelled
  await begin()
})

test('if its port is taken, the sign-in fails and no browser opens', async () => {
  const taken = createServer().listen(0, '127.0.0.1')
  await new Promise(resolve => taken.on('listening', resolve))
  const { port } = taken.address() as AddressInfo
  const open = async () => expect.unreachable()
  await expect(
    authorizeAccount(cloud.config, open, new AbortController().signal, port),
  ).rejects.toMatchObject({ name: 'AuthorizeError', message: '로그인 콜백 포트를 열 수 없습니다' })
  taken.close()
})
