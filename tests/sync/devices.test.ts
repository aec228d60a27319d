import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Cloud, startCloud } from '#local/cloud/cloud.ts'
import { folderForTest } from '../support/test-folder.ts'
import type { CloudProcess } from './cloud-process.ts'
import type { Device } from './device-process.ts'
import { startProcess } from './process.ts'

const ME = 'haneul@example.com'
const APPLY = '/rest/v1/rpc/orvanel_apply'
const T0 = '2026-03-02T09:00:00.000Z'
const T1 = '2026-03-02T10:00:00.000Z'
const T2 = '2026-03-02T11:00:00.000Z'
const id = (n: number) => `${String(n).padStart(8, '0')}-0000-4000-8000-000000000000`

let folder: string
const running: { kill(): Promise<void> }[] = []
beforeEach(() => {
  folder = folderForTest()
})
afterEach(async () => {
  await Promise.all(running.splice(0).map(process => process.kill()))
})

async function start(name: string, setup: object) {
  mkdirSync(join(folder, name), { recursive: true })
  const device = await startProcess<Device>('./device-process.ts', join(folder, name), JSON.stringify(setup))
  running.push(device)
  return device
}
type Running = Awaited<ReturnType<typeof start>>

const add = (n: number, title: string) => [
  `INSERT INTO items (id, kind, title, created_at, updated_at) VALUES (?, 'task', ?, ?, ?)`,
  [id(n), title, T0, T0],
]
const change = (n: number, column: string, value: string | number, time: string) => [
  `UPDATE items SET ${column} = ?, updated_at = ? WHERE id = ?`,
  [value, time, id(n)],
]
/** Without the marks for the calendar, which only the device that made a change has. */
const rows = async (device: Running) => {
  const items = await device.call('read', 'SELECT * FROM items ORDER BY id')
  return items.map(item => ({ ...item, calendar_dirty: null }))
}
const settled = (device: Running) =>
  expect
    .poll(() => device.call('status'), { timeout: 40_000 })
    .toMatchObject({ hasSynced: true, pendingUploads: 0 })

let cloud: Cloud
async function withCloud() {
  cloud = await startCloud({ folder: join(folder, 'cloud') })
  running.push({ kill: cloud.stop })
  return { ...cloud.config, token: cloud.accessToken(ME) }
}

test.each([
  ['phone', 'laptop'],
  ['laptop', 'phone'],
])('two devices edit the same tasks offline; %s comes back first', async (first, second) => {
  const setup = await withCloud()
  const devices = { phone: await start('phone', setup), laptop: await start('laptop', setup) }
  const { phone, laptop } = devices
  await phone.call('write', [
    add(1, 'Title'),
    add(2, 'Both edit'),
    add(3, 'Deleted there'),
    add(4, 'Untouched'),
  ])
  await phone.call('online')
  await laptop.call('online')
  await expect.poll(() => rows(laptop)).toHaveLength(4)
  await settled(phone)
  await phone.call('offline')
  await laptop.call('offline')

  await phone.call('write', [change(1, 'title', 'From the phone', T1)], [change(2, 'title', 'Phone', T1)])
  await phone.call('write', [change(3, 'deleted_at', T1, T1)])
  await laptop.call('write', [change(1, 'due_date', '2026-03-09', T2)], [change(2, 'title', 'Laptop', T2)])
  await laptop.call('write', [change(3, 'body', 'More to say', T2)], [add(5, 'New')])

  for (const name of [first, second] as ('phone' | 'laptop')[]) {
    await devices[name].call('online')
    await settled(devices[name])
  }
  await expect.poll(() => rows(phone)).toHaveLength(5)
  await expect.poll(() => rows(laptop).then(JSON.stringify)).toBe(JSON.stringify(await rows(phone)))
  expect(await rows(phone)).toMatchObject([
    { title: 'From the phone', due_date: '2026-03-09' },
    { title: second === 'phone' ? 'Phone' : 'Laptop' },
    { deleted_at: T1 },
    { title: 'Untouched' },
    { title: 'New' },
  ])

  const conflicts = 'SELECT row_id, device_id, fields, resolved_at FROM conflicts ORDER BY row_id'
  const sender = await devices[second as 'phone'].call('deviceId')
  const expected = [
    { row_id: id(2), device_id: sender, fields: '["title"]', resolved_at: null },
    // Whichever came late: the edit without knowing the deletion, or the deletion without knowing the edit.
    {
      row_id: id(3),
      device_id: sender,
      fields: second === 'phone' ? '["deleted_at"]' : '["body"]',
      resolved_at: null,
    },
  ]
  for (const device of [phone, laptop]) {
    await expect.poll(() => device.call('read', conflicts)).toEqual(expected)
  }
})

test('a device killed before it gets the server’s answer applies nothing twice', async () => {
  const setup = await withCloud()
  const phone = await start('phone', setup)
  await phone.call('write', [add(1, 'From the phone')], [add(2, 'Second')])
  const lost = cloud.faults.dropAnswer(APPLY)
  await phone.call('online')
  await lost
  await phone.kill()

  // Applying the first transaction again would undo this.
  cloud.changeRow(ME, 'items', id(1), { title: 'Changed elsewhere', updated_at: T1 })
  const again = await start('phone', setup)
  expect(await again.call('status')).toMatchObject({ pendingUploads: 2 })
  await again.call('online')
  await settled(again)
  expect(await again.call('status')).toMatchObject({ alreadyAppliedUploads: 1, openConflicts: 0 })
  await expect.poll(() => rows(again)).toMatchObject([{ title: 'Changed elsewhere' }, { title: 'Second' }])
})

test('a cloud that is killed repeatedly keeps every row it accepted, and no device loses one', async () => {
  // Below the ports that the system assigns, so that no other process gets them while the cloud is down.
  const port = 20_000 + (process.pid % 4000) * 3
  const startCloudProcess = async () => {
    const started = await startProcess<CloudProcess>(
      './cloud-process.ts',
      join(folder, 'cloud'),
      String(port),
    )
    running.push(started)
    return started
  }
  let cloud = await startCloudProcess()
  const setup = await cloud.call('setup', ME)
  const phone = await start('phone', setup)
  await phone.call('online')
  await settled(phone)
  const count = 120
  const writing = phone.call('write', ...Array.from({ length: count }, (_, n) => [add(n, `Task ${n}`)]))
  for (const taken of [10, 40, 70]) {
    await vi.waitUntil(async () => (await cloud.call('rows', ME)).length >= taken, {
      timeout: 40_000,
      interval: 5,
    })
    await cloud.kill()
    cloud = await startCloudProcess()
  }
  await writing
  await settled(phone)
  expect(await cloud.call('rows', ME)).toHaveLength(count)
  const laptop = await start('laptop', setup)
  await laptop.call('online')
  await expect.poll(() => rows(laptop)).toHaveLength(count)
  expect(await rows(phone)).toHaveLength(count)
  expect(await phone.call('status')).toMatchObject({ openConflicts: 0, rejectedUploads: 0 })
})
