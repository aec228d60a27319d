import { randomUUID } from 'node:crypto'
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openTestCalendar } from '#tests/support/device-calendar.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { followChangeOfGoogle } from './change-of-google.ts'

test('after a change of Google, another account can connect and gets each event once', async () => {
  const { app, google, store, browser, launch, work, sync, projection } = await openTestCalendar()
  const profile = { db: app.db, kv: app.kv, directory: folderForTest() }
  for (const file of ['google-token.bin', 'orvanel.sqlite']) writeFileSync(join(profile.directory, file), '')
  await work('서론')
  const task = await app.items.create({ kind: 'task', title: '교정', dueDate: '2030-03-04' })
  const block = { start: '2030-03-04T01:00:00.000Z', end: '2030-03-04T02:00:00.000Z' }
  await app.items.saveTimebox({ id: randomUUID(), itemId: task.id, ...block, seen: null })
  await Promise.all([sync.syncAllUnsynced(), projection.sweep()])
  await followChangeOfGoogle('stand-in', profile)
  await followChangeOfGoogle('stand-in', profile)
  expect([readdirSync(profile.directory).length, await sync.unsyncedCount()]).toEqual([2, 0])

  for (const [kind, email] of [
    ['real', 'real@example.com'],
    ['stand-in', 'haneul@example.com'],
  ] as const) {
    await followChangeOfGoogle(kind, profile)
    expect(readdirSync(profile.directory)).toEqual(['orvanel.sqlite'])
    store.clear()
    browser.choices = { email }
    const next = launch()
    await next.manager.connect()
    await Promise.all([next.sync.syncAllUnsynced(), next.projection.sweep()])
    const account = google.account(email)
    const counts = ['오르바넬', '오르바넬 계획'].map(
      name => account.events(account.calendarNamed(name)!.id).length,
    )
    expect(counts).toEqual([1, 2])
  }
})
