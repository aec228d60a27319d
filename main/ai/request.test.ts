import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { openTestAi } from '#tests/support/ai.ts'
import { readAiResponse, requestUsage } from './request.ts'

const PATH = '/ai/note-tasks'
const GENERIC = 'AI 요청을 확인하지 못했습니다. 다시 확인해 주세요'

test('a refusal has its status and the server’s message, if that is one of ours', async () => {
  const { cloud, deps } = await openTestAi()
  const cases: [number, unknown, string][] = [
    [429, { error: '가'.repeat(300) }, '가'.repeat(300)],
    [429, { error: '가'.repeat(301) }, GENERIC],
    [410, {}, GENERIC],
    [502, '<html>', GENERIC],
    [404, {}, 'AI 기능을 준비 중입니다'],
  ]
  for (const [status, body, message] of cases) {
    void cloud.faults.refuse(`${PATH}/usage`, status, body)
    await expect(requestUsage(deps, PATH)).rejects.toMatchObject({ status, message })
  }
  await expect(requestUsage({ ...deps, origin: undefined }, PATH)).rejects.toMatchObject({ status: 404 })
})

test('a malformed usage record is refused', async () => {
  const { cloud, deps } = await openTestAi()
  const usage = await requestUsage(deps, PATH)
  for (const fault of [
    { quote: 'ABCDEF0123456789' },
    { used: -1 },
    { reason: '가'.repeat(301) },
    { resetsAt: '' },
  ]) {
    void cloud.faults.refuse(`${PATH}/usage`, 200, { ...usage, ...fault })
    await expect(requestUsage(deps, PATH)).rejects.toThrow('AI 사용량을 확인하지 못했습니다')
  }
})

test('an answer that arrives after the sign-out is ignored, and nothing more is requested', async () => {
  const { deps, status, meanwhile } = await openTestAi()
  const signOut = () => Object.assign(status, { state: 'signed-out', user: null })
  const ask = () => requestUsage(deps, PATH)
  await expect(meanwhile(`${PATH}/usage`, ask, signOut)).rejects.toThrow('계정이 변경되었습니다')
  await expect(ask()).rejects.toThrow('AI를 사용하려면 오르바넬에 로그인하세요')
})

test('without a token, the user is told to sign in again only if the sign-in has expired', async () => {
  const { deps, status } = await openTestAi()
  const refreshEndsAs = (state: typeof status.state) => {
    const accessToken = async () => {
      status.state = state
      return null
    }
    return requestUsage({ ...deps, account: () => ({ status: () => status, accessToken }) }, PATH)
  }
  await expect(refreshEndsAs('signed-in')).rejects.toThrow('연결을 확인하고')
  await expect(refreshEndsAs('needs-login')).rejects.toThrow('다시 로그인하세요')
})

test('an answer is read up to its limit in bytes, across chunks', async () => {
  const bytes = Buffer.from('"한글"')
  const chunked = () =>
    new Response(Readable.toWeb(Readable.from([bytes.subarray(0, 2), bytes.subarray(2)])) as ReadableStream)
  expect(await readAiResponse(chunked(), 8)).toBe('한글')
  await expect(readAiResponse(chunked(), 7)).rejects.toThrow('AI 응답이 너무 큽니다')
  await expect(readAiResponse(new Response(null))).rejects.toThrow('AI 응답이 비어 있습니다')
})
