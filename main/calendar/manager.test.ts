import { describe, expect, test } from 'vitest'
import type { ConsentChoices } from '#local/google/google.ts'
import { openTestCalendar } from '#tests/support/device-calendar.ts'
import { ConnectionSlot } from './connection-slot.ts'
import { RECONNECT_NEEDED } from './google/auth.ts'
import { NOT_CONNECTED } from './ledger/calendar-client.ts'

const ALLOW_ALL = '권한을 모두 허용하세요'
const SAME_ACCOUNT = '기존에 연결한 Google 계정으로 다시 연결하세요'

test('a stored grant is used at the next launch without a request, and reconnecting never reduces its scopes', async () => {
  const { manager, launch, sent } = await openTestCalendar()
  expect([launch().manager.status(), sent()]).toEqual([{ state: 'connected' }, []])
  expect(() => manager.schedule()).toThrow('Google 일정 접근을 먼저 연결하세요')
  const widened = { state: 'connected', eventsAccess: true, timeZone: expect.any(String) }
  expect(await manager.connectEvents()).toEqual(widened)
  expect(await manager.connect()).toEqual(widened)
  expect(await manager.account()).toMatchObject({ email: 'haneul@example.com', eventsAccess: true })
})

test('the grant of another Google client counts as lost, and connecting again asks for the same access', async () => {
  const here = await openTestCalendar()
  await here.manager.connectEvents()
  here.store.save({ ...here.store.load()!, clientId: 'the client named in .env before' })
  const { manager } = here.launch()
  expect([manager.status(), here.store.load()]).toEqual([{ state: 'not-connected' }, expect.anything()])
  expect(await manager.connect()).toMatchObject({ state: 'connected', eventsAccess: true })

  const { clientId: _, ...nameless } = here.store.load()!
  here.store.save(nameless)
  expect(here.launch().manager.status()).toMatchObject({ state: 'connected' })
})

test('when connecting again after a revoked grant, access to events is asked for, and may be left out', async () => {
  const { manager, google, browser, sync, work } = await openTestCalendar()
  async function revoke() {
    google.revoke()
    await sync.syncOne(await work())
    expect(manager.status()).toEqual({ state: 'not-connected' })
  }
  await manager.connectEvents()
  await revoke()
  expect(await manager.connect()).toMatchObject({ state: 'connected', eventsAccess: true })

  browser.choices = { untick: ['calendar.events'] }
  await expect(manager.connect()).rejects.toThrow(ALLOW_ALL)
  await revoke()
  await expect(manager.connectEvents()).rejects.toThrow(ALLOW_ALL)
  expect(await manager.connect()).toEqual({ state: 'connected' })
})

test.each<[ConsentChoices, string]>([
  [{ untick: ['calendar.app.created'] }, ALLOW_ALL],
  [{ untick: ['calendar.calendarlist.readonly'] }, ALLOW_ALL],
  [{ withoutRefreshToken: true }, 'refresh_token이 없습니다'],
])('a first consent with %j connects nothing', async (choices, message) => {
  const { manager, browser, store } = await openTestCalendar({ connected: false })
  browser.choices = choices
  await expect(manager.connect()).rejects.toThrow(message)
  expect([manager.status(), store.load(), (await manager.account()).email]).toEqual([
    { state: 'not-connected' },
    null,
    null,
  ])
})

test.each<[ConsentChoices, string]>([
  [{ untick: ['calendar.events'] }, ALLOW_ALL],
  [{ email: 'other@example.com' }, SAME_ACCOUNT],
])('a consent to events with %j leaves the old grant at work', async (choices, message) => {
  const { manager, browser, store, sync, work } = await openTestCalendar()
  const before = store.load()
  browser.choices = choices
  await expect(manager.connectEvents()).rejects.toThrow(message)
  expect([store.load(), (await sync.syncOne(await work())).status]).toEqual([before, 'synced'])
})

describe('after the user has revoked access and deleted the ledger calendar', () => {
  async function revoked() {
    const here = await openTestCalendar()
    await here.sync.syncOne(await here.work())
    await here.plans.rules()
    here.me.deleteCalendar(here.ledgerId())
    here.google.revoke()
    expect((await here.sync.syncOne(await here.work())).lastError).toBe(RECONNECT_NEEDED)
    expect(here.manager.status()).toEqual({ state: 'not-connected' })
    await expect(here.plans.today()).rejects.toThrow(NOT_CONNECTED)
    return here
  }

  test('only the same account can connect again, and gets a new one', async () => {
    const here = await revoked()
    here.browser.choices = { email: 'other@example.com' }
    await expect(here.manager.connect()).rejects.toThrow(SAME_ACCOUNT)
    here.browser.choices = {}
    await here.manager.connect()
    expect(await here.manager.migrationAccess()).toMatchObject({ ledgerId: null, planId: here.planId() })
    await here.sync.syncAllUnsynced()
    expect(here.ledgerEvents()).toHaveLength(1)
  })

  test('a profile without a known account keeps its calendar ids if a new grant cannot reach them', async () => {
    const here = await revoked()
    await here.app.kv.del('google.primaryEmail')
    here.browser.choices = { email: 'other@example.com' }
    await expect(here.manager.connect()).rejects.toMatchObject({ status: 404 })
    expect(await here.app.kv.get('google.planCalendarId')).toBe(here.planId())
  })
})

test('one connection runs at a time, and a cancelled one is not used', async () => {
  const { manager, google, store } = await openTestCalendar({ connected: false })
  const slot = new ConnectionSlot()
  const connect = () => slot.run(signal => manager.connect(false, signal))
  await slot.cancel()
  const lastCheck = google.faults.hold(/calendarList/)
  const first = expect(connect()).rejects.toThrow('Google Calendar 연결을 취소했습니다')
  await expect(connect()).rejects.toThrow('진행 중인 Google 연결을 먼저 마치거나 취소하세요')
  const goOn = await lastCheck
  await slot.cancel()
  goOn()
  await first
  expect(store.load()).toBeNull()
  expect(await connect()).toEqual({ state: 'connected' })
})

describe('the clean-up of duplicate calendars', () => {
  test.each([
    { events: [0, 3], stored: 0, kept: 1, deleted: [0], skipped: [] },
    { events: [3, 5, 1], stored: 0, kept: 1, deleted: [], skipped: [0, 2] },
    { events: [0, 0, 0], stored: 1, kept: 1, deleted: [0, 2], skipped: [] },
  ])('counts every page: $events', async ({ events, stored, kept, deleted, skipped }) => {
    const { manager, google, me, app, sync, work } = await openTestCalendar()
    const byHand = me.addCalendar({ summary: '오르바넬' })
    const ids = events.map(count => {
      const { id } = me.addCalendar({ summary: '오르바넬', madeByClient: true })
      for (let i = 0; i < count; i++)
        me.insert(id, { start: { date: '2026-03-02' }, end: { date: '2026-03-03' } })
      return id
    })
    await app.kv.set('google.calendarId', ids[stored]!)
    google.pages = { size: 2, emptyFirst: true }

    const [ledger, plan] = await manager.dedupe()
    const positions = (some: string[]) => some.map(id => ids.indexOf(id)).sort()
    expect([ledger!.kept, positions(ledger!.deleted), positions(ledger!.skipped)]).toEqual([
      ids[kept],
      deleted,
      skipped,
    ])
    expect(plan).toEqual({ summary: '오르바넬 계획', kept: null, deleted: [], skipped: [] })
    const left = me.calendars().map(({ id }) => id)
    expect(positions([byHand.id, ...ids].filter(id => !left.includes(id)))).toEqual(deleted)
    await sync.syncOne(await work())
    expect(me.events(ids[kept]!)).toHaveLength(events[kept]! + 1)
  })
})
