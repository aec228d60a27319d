import { expect, test } from 'vitest'
import { openTestCalendar } from '#tests/support/device-calendar.ts'
import { followChangeOfGoogle } from './change-of-google.ts'

test('after a change of Google, another account can connect and gets what is written from then on', async () => {
  const { app, google, store, browser, launch, work } = await openTestCalendar()
  await followChangeOfGoogle('stand-in', app)
  await followChangeOfGoogle('real', app)
  // A grant counts only for the client that asked for it.
  store.clear()
  browser.choices = { email: 'real@example.com' }
  const { manager, sync } = launch()
  await manager.connect()
  await work('서론')
  await sync.syncAllUnsynced()
  const account = google.account('real@example.com')
  expect(account.events(account.calendarNamed('오르바넬')!.id)).toHaveLength(1)
})
