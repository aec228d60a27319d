import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { connectRemoteAccount } from './remote-account.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A reconnection: the server already lists the account, with its former grant. */
function reconnect(url = 'https://accounts.google.com/o/oauth2/v2/auth?state=s1') {
  const server = { grantVersion: 'old', lastError: '', cancelled: [] as string[], opened: [] as string[] }
  const account = { id: 'a', email: 'work@example.com', primary: false, connected: true, eventsAccess: true }
  const controller = new AbortController()
  const outcome = connectRemoteAccount(
    {
      beginAccount: async () => ({ url, id: 'a', grantVersion: 'new' }),
      accounts: async () => [{ ...account, grantVersion: server.grantVersion }],
      status: async () => server,
      cancelConnect: async state => server.cancelled.push(state),
    },
    async address => void server.opened.push(address),
    'a',
    controller.signal,
  ).then(
    ({ grantVersion }) => grantVersion,
    error => error.message,
  )
  return { server, controller, outcome }
}

test.each<[string, (begun: ReturnType<typeof reconnect>) => unknown, string[]]>([
  ['new', ({ server }) => (server.grantVersion = 'new'), []],
  ['거부됨', ({ server }) => (server.lastError = '거부됨'), ['s1']],
  ['취소', ({ controller }) => controller.abort(new Error('취소')), ['s1']],
  ['Google 연결을 완료하지 못했습니다. 다시 시도하세요', () => {}, ['s1']],
])('a consent on the server ends with "%s"', async (outcome, happen, cancelled) => {
  const begun = reconnect()
  await vi.advanceTimersByTimeAsync(10_000)
  happen(begun)
  await vi.advanceTimersByTimeAsync(172_000)
  expect(await begun.outcome).toBe(outcome)
  expect(begun.server.cancelled).toEqual(cancelled)
})

test.each([
  'https://accounts.google.com.example.com/?state=s1',
  'https://user@accounts.google.com/?state=s1',
  'http://accounts.google.com/?state=s1',
  'https://accounts.google.com/',
  'no address',
])('%s is not opened', async address => {
  const { server, outcome } = reconnect(address)
  expect(await outcome).toBe('Google 연결 주소를 확인하지 못했습니다')
  expect(server.opened).toEqual([])
})
