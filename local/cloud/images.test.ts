import { createHash, randomUUID } from 'node:crypto'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { folderForFile } from '#tests/support/test-folder.ts'
import { type Cloud, startCloud } from './cloud.ts'

const VESK = '20000000-0000-4000-8000-000000000000'
const DAY_MS = 86_400_000
const FILES = { original: 'GIF89a original', display: 'RIFF0000WEBP display', thumb: 'RIFF0000WEBP thumb' }
const BODY = Object.values(FILES).join('')

const folder = folderForFile()
let cloud: Cloud
let me: string
let id: string
beforeAll(async () => {
  cloud = await startCloud({ folder })
})
afterAll(() => cloud.stop())
beforeEach(() => {
  id = randomUUID()
  me = `${id}@example.com`
  cloud.changeRow(me, 'workspaces', VESK, { name: 'Desk', created_at: '1', updated_at: '1' })
})

async function ask(url: string, body?: string, headers = {}, email = me) {
  const answer = await fetch(url, {
    method: body === undefined ? 'GET' : 'POST',
    headers: { authorization: `Bearer ${cloud.accessToken(email)}`, ...headers },
    body,
  })
  return [answer.status, await answer.json()]
}
const api = (path: string) => `${cloud.config.apiUrl}/v1/images${path}`
const ofFiles = (describe: (text: string) => unknown) =>
  Object.fromEntries(Object.entries(FILES).map(([variant, text]) => [variant, describe(text)]))

function upload(changes = {}, body = BODY) {
  const manifest = {
    ...{ id, workspaceId: VESK, name: '시안.gif', mime: 'image/gif', width: 3, height: 2 },
    sizes: ofFiles(text => text.length),
    hashes: ofFiles(text => createHash('sha256').update(text).digest('hex')),
    ...changes,
  }
  const header = Buffer.from(JSON.stringify(manifest)).toString('base64url')
  return ask(api(''), body, { 'orvanel-image-manifest': header })
}
const purge = (seenDeletedAt: string) =>
  ask(api('/purge'), JSON.stringify({ entries: [{ id, seenDeletedAt }] }))
const used = async () => (await ask(api('/usage')))[1].used

test('a picture is stored and counted once, for its own account only', async () => {
  const first = await upload()
  expect(first).toMatchObject([200, { image: { id, name: '시안.gif', bytes: 15, deletedAt: null } }])
  expect(await upload()).toEqual(first)
  expect(await ask(api(`/${id}`))).toEqual(first)
  expect(await upload({ name: 'other.gif' })).toEqual([409, { reason: 'mismatch' }])
  expect(await used()).toBe(BODY.length)
  expect(await ask(api(`/${id}`), undefined, {}, 'other@example.com')).toEqual([404, { reason: 'not_found' }])
})

test.each([
  ['half an emoji in the name', { name: 'a\ud83d' }, BODY, 'invalid'],
  ['another type than its bytes', { mime: 'image/png' }, BODY, 'invalid'],
  ['a changed byte', {}, BODY.replace('thumb', 'thumB'), 'invalid'],
  ['a byte too many', {}, `${BODY}!`, 'invalid'],
  ['an unknown vesk', { workspaceId: randomUUID() }, BODY, 'workspace'],
])('an upload with %s is refused', async (_, changes, body, reason) => {
  expect(await upload(changes, body)).toEqual([400, { reason }])
  expect(cloud.rows(me, 'images')).toEqual([])
})

test('a picture must fit the free space', async () => {
  cloud.setImageQuota(me, { quota: BODY.length + 9, reserved: 10 })
  expect(await upload()).toEqual([413, { used: 0, reserved: 10, quota: BODY.length + 9 }])
  cloud.setImageQuota(me, { quota: BODY.length + 10, reserved: 10 })
  expect((await upload())[0]).toBe(200)
})

test('a purge needs the deletion time, frees the space, and is remembered', async () => {
  await upload()
  const binned = new Date().toISOString()
  cloud.changeRow(me, 'images', id, { deleted_at: binned })
  expect(await purge('2020-01-01')).toEqual([200, { purged: [], pending: [], skipped: [id] }])
  expect(await purge(binned)).toEqual([200, { purged: [id], pending: [], skipped: [] }])
  expect(await purge(binned)).toEqual([200, { purged: [id], pending: [], skipped: [] }])
  expect(await upload()).toEqual([410, { reason: 'gone' }])
  expect(await used()).toBe(0)
})

test('a device’s late PUT neither deletes tags nor restores a purged picture', async () => {
  await upload()
  const { user_id: _owner, id: _id, ...data } = cloud.rows(me, 'images')[0]!
  const put = (transaction: number) =>
    ask(
      `${cloud.config.url}/rest/v1/rpc/orvanel_apply`,
      JSON.stringify({
        p_device_id: 'a',
        p_tx_id: transaction,
        p_ops: [{ op: 'PUT', table: 'images', id, data }],
      }),
      { apikey: cloud.config.publishableKey },
    )
  cloud.changeRow(me, 'images', id, { tag_ids: '["t"]', updated_at: 'later' })
  expect((await put(1))[0]).toBe(200)
  expect(cloud.rows(me, 'images')).toMatchObject([{ tag_ids: '["t"]' }])

  cloud.deleteRow(me, 'images', id)
  await put(2)
  expect([cloud.rows(me, 'images'), cloud.rows(me, 'conflicts')]).toEqual([[], []])
})

test.each<[string, 'images' | 'workspaces', days: number]>([
  ['in the trash', 'images', 0],
  ['in a vesk that was deleted while it was uploaded', 'workspaces', 0],
  ['after it came there, thrown away by a device that was off for a month', 'images', 40],
])('the server purges a picture 30 days %s', async (_, table, days) => {
  await upload()
  const now = Date.parse(String(cloud.rows(me, 'images')[0]!.created_at))
  const binned = new Date(now - days * DAY_MS).toISOString()
  cloud.changeRow(me, table, table === 'images' ? id : VESK, { deleted_at: binned })
  cloud.passTime(0)
  cloud.passTime(29 * DAY_MS)
  expect(await used()).toBe(BODY.length)
  cloud.passTime(DAY_MS)
  expect([await used(), cloud.rows(me, 'images')]).toEqual([0, []])
})
