import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { LEAVE_TIMEOUT_MS } from '#main/ipc/profile-gate.ts'
import type { EventInput, SeriesChange } from '#shared/records/calendar.ts'
import type { PlanRuleSpec } from '../plan/plan-client.ts'
import { RemoteCalendar } from './remote-calendar.ts'

afterEach(() => void vi.unstubAllGlobals())

const clientAt = (url: string) => new RemoteCalendar({ url, accessToken: async () => 'token' })

function answering(answer = () => Response.json({})) {
  const sent: string[] = []
  vi.stubGlobal('fetch', async (address: string, { method }: RequestInit) => {
    sent.push(`${method} ${address}`)
    return answer()
  })
  return { remote: clientAt('https://api.example.com/'), sent }
}

test('the account token goes only to an https origin or to this machine', () => {
  for (const url of ['http://127.0.0.1:8080', 'http://localhost', 'http://[::1]:1']) clientAt(url)
  for (const url of ['http://api.example.com', 'https://a.example/?x', 'https://me@a.example', 'a.example']) {
    expect(() => clientAt(url)).toThrow('Calendar 서버는 HTTPS 주소여야 합니다')
  }
})

test.each([
  [401, '오르바넬 계정에 다시 로그인하세요'],
  [403, 'Google 일정 접근 권한을 다시 연결하세요'],
  [410, '삭제가 시작된 계정입니다'],
  [412, '일정이 다른 곳에서 변경되었습니다. 새로고침한 뒤 확인하세요'],
  [422, 'Calendar 서버 요청을 처리하지 못했습니다. 잠시 후 다시 시도하세요'],
  [500, 'Calendar 서버 요청을 처리하지 못했습니다. 잠시 후 다시 시도하세요'],
])('status %i reads "%s"', async (status, message) => {
  const { remote } = answering(() => Response.json({ error: 'not for the user' }, { status }))
  await expect(remote.listRules()).rejects.toThrow(message)
})

test('an answer from anything but the server is a failure', async () => {
  const event = ['c', 'e', '"1"'] as const
  const spec = {} as PlanRuleSpec
  // Each with the JSON that it accepts here. Where the answer isn't used, the server may send any.
  const writes: [(remote: RemoteCalendar) => Promise<unknown>, string[]][] = [
    [remote => remote.create('c', 'r', {} as EventInput), []],
    [remote => remote.changeSeries(...event, {} as SeriesChange), ['null']],
    [remote => remote.createRule(spec), ['[]', 'null', '"id"']],
    [remote => remote.activate(), []],
    [remote => remote.remove(...event), ['[]', 'null', '"id"']],
    [remote => remote.removeAccount('a'), ['[]', 'null', '"id"']],
    [remote => remote.cancelConnect('s'), ['[]', 'null', '"id"']],
    [remote => remote.updateRule('r', spec), ['[]', 'null', '"id"']],
    [remote => remote.deleteRule('r'), ['[]', 'null', '"id"']],
  ]
  for (const [write, accepted] of writes) {
    for (const body of ['', '<html>', '[]', 'null', '"id"']) {
      const outcome = await write(answering(() => new Response(body)).remote).then(
        () => 'done',
        error => error.message,
      )
      const expected = accepted.includes(body) ? 'done' : 'Calendar 서버에 연결하지 못했습니다'
      expect(outcome, `${write} ${body}`).toContain(expected)
    }
  }
})

test('a rule’s id cannot lead to another route', async () => {
  const { remote, sent } = answering()
  for (const id of ['', '.', '..']) await expect(remote.deleteRule(id)).rejects.toThrow()
  await remote.deleteRule('../connect')
  expect(sent).toEqual(['DELETE https://api.example.com/calendar/rules/..%2Fconnect'])
})

test('the error names an unreachable server, and a cancellation keeps its reason', async () => {
  const remote = clientAt('http://127.0.0.1:1')
  await expect(remote.listRules()).rejects.toThrow('Calendar 서버에 연결하지 못했습니다')
  const abort = new AbortController()
  const status = remote.status(abort.signal)
  abort.abort(new Error('취소'))
  await expect(status).rejects.toThrow('취소')
})

test('the app can quit soon although the server doesn’t answer that a connection was cancelled', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms => {
    const abort = new AbortController()
    setTimeout(() => abort.abort(new Error('no answer')), ms)
    return abort.signal
  })
  onTestFinished(() => timeout.mockRestore())
  const silent = (_: string, { signal }: RequestInit) =>
    new Promise((_, fail) => signal!.addEventListener('abort', () => fail(signal!.reason)))
  vi.stubGlobal('fetch', silent)
  const cancelled = vi.fn()
  clientAt('https://api.example.com').cancelConnect('state').catch(cancelled)
  await vi.advanceTimersByTimeAsync(LEAVE_TIMEOUT_MS / 2)
  expect(cancelled).toHaveBeenCalled()
})

const RESULTS = '{"calendarId":"가","page":{"entries":[]}}\n{"calendarId":"나","error":"실패"}\n'
const DONE = '{"done":true}\n'
const INCOMPLETE = 'Calendar 검색을 완료하지 못했습니다. 다시 시도하세요'
const UNREADABLE = '검색 결과를 읽지 못했습니다'

test.each([
  ['is whole', RESULTS + DONE, 'x-ndjson', 'done', 2],
  ['ends early', RESULTS, 'x-ndjson', INCOMPLETE, 2],
  ['is cut inside a line', `${RESULTS}${DONE}{"cal`, 'x-ndjson', INCOMPLETE, 2],
  ['has a line of another shape', `${RESULTS}{"calendarId":"다"}\n${DONE}`, 'x-ndjson', INCOMPLETE, 2],
  ['has an empty line', `${RESULTS}\n${DONE}`, 'x-ndjson', UNREADABLE, 2],
  ['is no stream of lines', RESULTS + DONE, 'json', UNREADABLE, 0],
])('a batch search that arrives byte by byte and %s', async (_name, text, type, outcome, count) => {
  const body = new ReadableStream({
    start(stream) {
      for (const byte of Buffer.from(text)) stream.enqueue(Uint8Array.of(byte))
      stream.close()
    },
  })
  const { remote } = answering(
    () => new Response(body, { headers: { 'content-type': `application/${type}` } }),
  )
  const received: string[] = []
  const search = remote.searchBatch(
    [],
    { query: 'x' },
    result => received.push(result.calendarId),
    new AbortController().signal,
  )
  expect(
    await search.then(
      () => 'done',
      error => error.message,
    ),
  ).toBe(outcome)
  expect(received).toEqual(['가', '나'].slice(0, count))
})
