import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'
import { type Cloud, startCloud } from '../cloud.ts'

const ME = 'haneul@example.com'
const DAY = 24 * 3600_000
const NOTES = '/ai/note-tasks'
const BACKGROUNDS = '/ai/backgrounds'
const note = { title: '', body: '- [ ] 표지\n날씨가 좋다. 인쇄소에 전화해야 한다.' }
const prompt = { purpose: '글쓰기', time: '밤', style: 'photo', mood: '' }

let folder: string
let cloud: Cloud
beforeEach(async () => {
  folder = folderForTest()
  cloud = await startCloud({ folder })
})
afterEach(() => cloud.stop())

async function ask(path: string, body?: object, email = ME) {
  const answer = await fetch(cloud.config.apiUrl + path, {
    method: body ? 'POST' : 'GET',
    headers: { authorization: `Bearer ${cloud.accessToken(email)}` },
    body: JSON.stringify(body),
  })
  return { status: answer.status, body: (await answer.json()) as Record<string, unknown> }
}
const usage = async (path: string) => (await ask(`${path}/usage`)).body
const paid = async (path: string, input: object) => ({
  id: randomUUID(),
  quote: (await usage(path)).quote,
  input,
})

test('a request is charged once, however often it is sent, and its id can’t be used for another', async () => {
  const request = await paid(NOTES, note)
  const first = await ask(NOTES, request)
  expect(first.body).toEqual([
    { start: 6, end: 8, text: '표지' },
    { start: 17, end: 30, text: '인쇄소에 전화해야 한다.' },
  ])
  await cloud.stop()
  cloud = await startCloud({ folder })
  expect(await ask(NOTES, request)).toEqual(first)
  expect((await ask(NOTES, { ...request, input: { ...note, title: '다른 제목' } })).status).toBe(409)
  expect((await ask(NOTES, request, 'seoyun@example.com')).status).toBe(409)
  expect(cloud.charges(ME)).toEqual([{ id: request.id, feature: NOTES, cost: 1 }])

  cloud.passTime(31 * DAY)
  expect(await usage(NOTES)).toMatchObject({ limit: 100, used: 0 })
})

test('tasks are found in English notes, and English records are summarised in English', async () => {
  const body = 'The tiles are lovely. Call Anna about the old cabinets.'
  const tasks = await ask(NOTES, await paid(NOTES, { title: '', body }))
  expect(tasks.body).toMatchObject([{ text: 'Call Anna about the old cabinets.' }])

  const EXPLAIN = '/ai/resume/explain'
  const evidence = [{ id: 'i:1', kind: 'current_task', text: '' }]
  const request = await paid(EXPLAIN, { workspace: 'Kitchen', language: 'en', evidence })
  const { notes } = (await ask(EXPLAIN, { ...request, taskId: null })).body
  expect(notes).toMatchObject([{ text: 'Tasks and notes as they are now: ‘Untitled’.' }])
})

test('a refusal charges nothing, and its id can be used again', async () => {
  const request = await paid(NOTES, note)
  const status = async (body: object = request) => (await ask(NOTES, body)).status
  expect(await status({ ...request, id: '1' })).toBe(400)
  expect(await status({ ...request, input: { title: '', body: '가.\n'.repeat(33) } })).toBe(400)
  cloud.setFeature(NOTES, { offered: false })
  expect(await status()).toBe(404)
  cloud.setFeature(NOTES, { enabled: false })
  expect(await status()).toBe(403)
  cloud.setFeature(NOTES, { cost: 101 })
  expect(await status()).toBe(409)
  expect(await status({ ...request, quote: (await usage(NOTES)).quote })).toBe(402)
  expect(cloud.charges(ME)).toEqual([])
  cloud.setFeature(NOTES, {})
  expect(await status()).toBe(200)
})

test('a background’s price is reserved, then charged when it is painted; the picture is kept for a week', async () => {
  const release = cloud.holdBackgrounds()
  const failing = await paid(BACKGROUNDS, prompt)
  expect((await ask(BACKGROUNDS, failing)).body).toMatchObject({ state: 'pending', image: null })
  expect(await usage(BACKGROUNDS)).toMatchObject({ used: 0, reserved: 10 })
  release('그리지 못했습니다')
  expect((await ask(BACKGROUNDS, failing)).body).toMatchObject({
    state: 'failed',
    error: '그리지 못했습니다',
  })

  const request = await paid(BACKGROUNDS, prompt)
  await ask(BACKGROUNDS, request)
  cloud.passTime(2000)
  const { image } = (await ask(BACKGROUNDS, request)).body
  expect(Buffer.from(String(image).split(',')[1]!, 'base64').includes(request.id)).toBe(true)
  expect(await usage(BACKGROUNDS)).toMatchObject({ used: 10, reserved: 0 })
  cloud.passTime(7 * DAY)
  expect((await ask(BACKGROUNDS, request)).status).toBe(410)
})
