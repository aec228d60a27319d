import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'
import { type Cloud, startCloud } from './cloud.ts'
import { Store } from './store.ts'
import { makeToken } from './tokens.ts'

const ME = 'haneul@example.com'
const at = '2026-03-02T09:00:00.000Z'
const tag = (name: string) => ({ name, created_at: at, updated_at: at })
const id = (n: number) => `${String(n).padStart(8, '0')}-0000-4000-8000-000000000000`

let folder: string
let cloud: Cloud
beforeEach(async () => {
  folder = folderForTest()
  cloud = await startCloud({ folder })
})
afterEach(async () => {
  await cloud.stop()
})

/** Waits longer than the cloud's own timer, which runs in this process. */
const replicated = () => new Promise(done => setTimeout(done, 60))

// biome-ignore lint/suspicious/noExplicitAny: lines of a protocol, checked by the assertions
type Line = any

const request = (path: string, init: RequestInit = {}, token = cloud.accessToken(ME)) =>
  fetch(`${cloud.config.powersyncUrl}${path}`, {
    method: 'POST',
    ...init,
    headers: token ? { authorization: `Token ${token}` } : {},
  })

/** Reads a stream line by line; `until` answers all lines up to the first one with the given key. */
async function listen(body: object = {}) {
  const response = await request('/sync/stream', { body: JSON.stringify({ client_id: 'c', ...body }) })
  const lines = (async function* () {
    let text = ''
    for await (const chunk of response.body!.pipeThrough(new TextDecoderStream())) {
      text += chunk
      const whole = text.split('\n')
      text = whole.pop()!
      for (const line of whole) yield JSON.parse(line) as Line
    }
  })()
  return {
    async until(member: string) {
      const seen: Line[] = []
      for (;;) {
        const { value, done } = await lines.next()
        if (done) throw new Error(`The stream ended before ${member}`)
        seen.push(value)
        if (member in value) return seen
      }
    },
  }
}

test('a device gets its own account’s rows, then each change to them', async () => {
  cloud.changeRow(ME, 'tags', id(1), tag('deep'))
  cloud.changeRow('other@example.com', 'tags', id(1), tag('theirs'))
  await replicated()
  const stream = await listen()
  const [{ checkpoint }, { data }] = await stream.until('checkpoint_complete')
  expect(checkpoint.streams).toEqual(
    ['planner', 'vesk_cards', 'task_states'].map(name => ({ name, is_default: true, errors: [] })),
  )
  expect(data.data).toHaveLength(1)
  expect(JSON.parse(data.data[0].data)).toMatchObject({ id: id(1), name: 'deep', deleted_at: null })

  cloud.deleteRow(ME, 'tags', id(1))
  const [{ checkpoint_diff: diff }, { data: removal }] = await stream.until('checkpoint_complete')
  expect(removal.data).toMatchObject([{ op: 'REMOVE', object_type: 'tags', object_id: id(1), data: null }])
  const sum = data.data[0].checksum + removal.data[0].checksum
  expect(diff.updated_buckets).toMatchObject([{ count: 2, checksum: sum | 0 }])
})

test('a write checkpoint is answered immediately and appears in the stream later, even if no row changed', async () => {
  const stream = await listen()
  await stream.until('checkpoint_complete')
  const answer = await request('/write-checkpoint2.json?client_id=c', { method: 'GET' })
  expect(await answer.json()).toEqual({ data: { write_checkpoint: '1' } })
  const [{ checkpoint_diff: diff }] = await stream.until('checkpoint_complete')
  expect(diff).toMatchObject({ write_checkpoint: '1', updated_buckets: [] })
})

test('a change during a long download replaces the checkpoint, which is never completed', async () => {
  // More than the system's network buffers can hold.
  const notes = Array.from({ length: 36 }, (_, n) => ({ ...note, id: id(n), body: 'x'.repeat(400_000) }))
  cloud.changeRows(ME, 'items', notes)
  await replicated()
  const stream = await listen()
  const before = await stream.until('data')
  expect(before[1].data).toMatchObject({ has_more: true })
  expect(before[1].data.data).toHaveLength(2)

  cloud.changeRow(ME, 'items', id(1), { title: 'Newer' })
  // The stream isn't read, so it waits until the change has reached the sync service.
  await replicated()
  const seen = await stream.until('checkpoint_complete')
  const overtaking = seen.find(line => 'checkpoint_diff' in line)
  expect(seen.at(-1).checkpoint_complete.last_op_id).toBe(overtaking.checkpoint_diff.last_op_id)
  const operations = [...before, ...seen].flatMap(line => line.data?.data ?? [])
  expect(operations).toHaveLength(37)
  const sum = operations.reduce((total, { checksum }) => (total + checksum) % 2 ** 32, 0)
  expect(overtaking.checkpoint_diff.updated_buckets[0].checksum).toBe(sum | 0)
})
const note = { kind: 'note', title: 'Long', created_at: at, updated_at: at }

test('only existing streams are sent, and default ones only if requested', async () => {
  const subscriptions = ['nope', 'task_states'].map(stream => ({ stream, parameters: null }))
  const stream = await listen({ streams: { include_defaults: false, subscriptions } })
  const [{ checkpoint }] = await stream.until('checkpoint_complete')
  expect(checkpoint.streams.map(({ name }: Line) => name)).toEqual(['task_states'])
  expect(checkpoint.buckets).toMatchObject([{ subscriptions: [{ sub: 1 }] }])
})

test('a cloud that was killed still lists every row after a restart, and continues its numbers', async () => {
  const account = cloud.account(ME).id
  cloud.changeRow(ME, 'tags', id(1), tag('first'))
  await request('/write-checkpoint2.json?client_id=c', { method: 'GET' })
  // Neither the row nor the number has reached the stream when the cloud stops.
  await cloud.stop()
  cloud = await startCloud({ folder })
  expect(cloud.account(ME).id).toBe(account)
  const [{ checkpoint }, { data }] = await (await listen()).until('checkpoint_complete')
  expect(checkpoint.write_checkpoint).toBe('1')
  expect(data.data).toMatchObject([{ op: 'PUT', object_id: id(1) }])
})

test('changes and requests made while the disk is full are delivered once it has space', async () => {
  const stream = await listen()
  await stream.until('checkpoint_complete')
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const store = new Store(folder)
  for (const [name, write] of [
    ['operations', 'INSERT'],
    ['write_checkpoints', 'UPDATE'],
  ]) {
    store.exec(`CREATE TRIGGER full_${name} BEFORE ${write} ON ${name}
      BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`)
  }
  cloud.changeRow(ME, 'tags', id(1), tag('deep'))
  await request('/write-checkpoint2.json?client_id=c', { method: 'GET' })
  await expect.poll(() => log).toHaveBeenCalled()
  store.exec('DROP TRIGGER full_operations; DROP TRIGGER full_write_checkpoints')
  store.close()
  const seen: Line[] = []
  while (!seen.some(line => line.checkpoint_diff?.write_checkpoint)) {
    seen.push(...(await stream.until('checkpoint_complete')))
  }
  expect(seen.flatMap(line => line.data?.data ?? [])).toMatchObject([{ object_id: id(1) }])
  expect(log).toHaveBeenCalledOnce()
  log.mockRestore()
})

const now = () => Math.floor(Date.now() / 1000)
test.each<[string, { exp?: number; [claim: string]: unknown } | null, number, string]>([
  ['no token', null, 401, 'PSYNC_S2106'],
  ['no audience', { aud: undefined }, 401, 'PSYNC_S2105'],
  ['another audience', { aud: 'x' }, 401, 'PSYNC_S2105'],
  ['nobody', { sub: undefined }, 401, 'PSYNC_S2101'],
  ['two days', { exp: 172_800 }, 401, 'PSYNC_S2104'],
  ['expired a minute ago', { exp: -70 }, 401, 'PSYNC_S2103'],
  ['expired just now', { exp: -10 }, 200, ''],
])('a token: %s', async (_, claims, status, code) => {
  const store = new Store(folder)
  const { secret } = store
  store.close()
  const valid = { sub: cloud.account(ME).id, aud: 'authenticated', iat: now() - 100 }
  const token = claims && makeToken({ ...valid, ...claims, exp: now() + (claims.exp ?? 3600) }, secret)
  const answer = await request('/sync/stream', {}, token ?? '')
  expect(answer.status).toBe(status)
  expect(await answer.json()).toMatchObject(code ? { error: { code, status } } : { token_expires_in: 0 })
})
