import { beforeEach, expect, test } from 'vitest'
import { DAY } from '#main/items/testing.ts'
import { openTestServer, type TestDevice } from './testing.ts'
import { profileTrash, timeWithin } from './trash.ts'

let laptop: TestDevice
let desktop: TestDevice
beforeEach(async () => {
  const server = openTestServer()
  laptop = await server.device('laptop')
  desktop = await server.device('desktop')
})

const pass = (minutes: number) => [laptop, desktop].map(device => device.pass(minutes))
const meet = async () => {
  for (const device of [laptop, desktop, laptop]) await device.sync()
}

test('a device that was off for a month restores what another device restored meanwhile', async () => {
  const { id: vesk } = await laptop.workspaces.create('업무')
  const note = await laptop.items.create({ kind: 'note', title: '회의' })
  const { session } = await laptop.sessions.start(vesk)
  await laptop.sessions.stop(session.id, '보고서')
  await laptop.items.remove(note.id)
  await laptop.sessions.trash(session.id)
  await meet()
  pass(1)
  await desktop.items.restore(note.id, null)
  await desktop.items.setBody(note.id, '그 뒤로 쓴 글')
  await desktop.sessions.restore(session.id)
  await desktop.sync()

  pass(40 * DAY)
  expect(await laptop.trash.purgeExpired()).toBe(2)
  await meet()
  for (const device of [laptop, desktop]) {
    expect(await device.items.get(note.id)).toMatchObject({ title: '회의', body: '그 뒤로 쓴 글' })
    expect(await device.sessions.record(session.id)).toMatchObject({ status: 'completed', log: '보고서' })
    expect(await device.rows('conflicts')).toEqual([])
  }
})

test('deleting a vesk here does not undo changes made to its sessions on another device', async () => {
  const { id: vesk } = await laptop.workspaces.create('업무')
  const { session } = await laptop.sessions.start(vesk)
  await laptop.sessions.stop(session.id, '보고서')
  await laptop.sessions.trash(session.id)
  await meet()
  await desktop.sessions.restore(session.id)
  await desktop.sessions.editLog(session.id, '보고서와 표', '보고서')
  await desktop.sync()

  await laptop.workspaces.delete(vesk)
  await meet()
  expect(await laptop.sessions.record(session.id)).toMatchObject({ status: 'completed', log: '보고서와 표' })
  expect(await laptop.rows('conflicts')).toEqual([])
})

test('deletions made before a device was off for a month stay in the trash for their full time after its return', async () => {
  const note = await laptop.items.create({ kind: 'note', title: '회의' })
  await meet()
  pass(1)
  await laptop.items.remove(note.id)
  pass(40 * DAY)
  await meet()
  for (const device of [laptop, desktop]) {
    expect(await device.trash.purgeExpired()).toBe(0)
    const purgeAt = new Date(device.clock.now().getTime() + 30 * DAY * 60_000).toISOString()
    expect(await device.items.trashed(await device.trash.start())).toMatchObject([{ title: '회의', purgeAt }])
  }
  pass(30 * DAY)
  expect([await laptop.trash.purgeExpired(), await desktop.trash.purgeExpired()]).toEqual([1, 1])
})

test('nothing is purged before other devices’ changes are downloaded, nor by a clock ahead of the server’s', async () => {
  await laptop.items.create({ title: '보고서' }).then(({ id }) => laptop.items.remove(id))
  const purgeExpired = (now: Date | null) =>
    profileTrash({
      ...laptop,
      root: '',
      profileDirectory: '',
      purgeTime: async () => now,
      keepers: [laptop.items],
    }).purgeExpired()
  expect(await purgeExpired(null)).toBe(0)

  const now = laptop.clock.now()
  const token = (exp: Date) =>
    `head.${Buffer.from(JSON.stringify({ exp: exp.getTime() / 1000 })).toString('base64url')}.signature`
  const ahead = new Date(now.getTime() + 200 * DAY * 60_000)
  expect(await purgeExpired(timeWithin(token(now), ahead))).toBe(0)
  expect(await purgeExpired(timeWithin(token(ahead), ahead))).toBe(1)
})
