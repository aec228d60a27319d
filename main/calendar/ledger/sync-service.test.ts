import { describe, expect, test, vi } from 'vitest'
import { googleError } from '#local/google/errors.ts'
import { openTestCalendar, type TestCalendar } from '#tests/support/device-calendar.ts'
import { NOT_CONNECTED } from './calendar-client.ts'

const texts = (here: TestCalendar) => here.ledgerEvents().map(event => [event.summary, event.description])

async function rename({ app, vesk }: TestCalendar, name: string) {
  await app.workspaces.rename(vesk, name)
  await app.sessionNames.sweep()
}

/** Runs `meanwhile` while Google holds the next request of that method. */
async function during(
  here: TestCalendar,
  method: string,
  sweep: () => Promise<unknown>,
  meanwhile: () => unknown,
) {
  const held = here.google.faults.hold(new RegExp(`^${method} .*/events`))
  const running = sweep()
  const goOn = await held
  await meanwhile()
  goOn()
  await running
}

test('a finished session gets one event, which is updated with its log and name and deleted with it', async () => {
  const here = await openTestCalendar()
  const { app, sync, sent } = here
  const id = await here.work('서론을 썼다')
  expect(await sync.syncOne(id)).toMatchObject({ status: 'synced', attempts: 1, logDirty: false })
  expect(here.ledgerEvents()).toMatchObject([
    {
      summary: '논문',
      description: '서론을 썼다',
      start: { dateTime: '2026-03-02T18:00:00+09:00' },
      end: { dateTime: '2026-03-02T18:25:00+09:00' },
      extendedProperties: { private: { orvanelSessionId: id } },
    },
  ])
  sent()
  await sync.syncOne(id)
  await sync.sweepEdits()
  expect(sent()).toEqual([])

  await here.editLog(id, '결론도 썼다')
  expect(await sync.sweepEdits()).toBe(1)
  await rename(here, '학위 논문')
  await sync.sweepEdits()
  expect(here.google.requests.map(({ body }) => body)).toEqual([
    { description: '결론도 썼다' },
    { summary: '학위 논문' },
  ])

  // Restored before the sweep, it keeps its event; after the sweep, it gets a new one.
  const first = here.ledgerEvents()[0]!.id
  await app.sessions.trash(id)
  await app.sessions.restore(id)
  expect(await sync.syncOne(id)).toMatchObject({ calendarEventId: first })
  await app.sessions.trash(id)
  await sync.sweepEdits()
  expect([texts(here), await app.ledger.get(id)]).toEqual([[], null])
  await app.sessions.restore(id)
  await sync.syncOne(id)
  expect(texts(here)).toEqual([['학위 논문', '결론도 썼다']])
})

test('1,000 sessions take one search and one write each', async () => {
  const here = await openTestCalendar()
  for (let i = 0; i < 1000; i++) await here.work()
  await here.sync.syncAllUnsynced()
  // The first two find that there is no calendar, and create it.
  expect(here.sent()).toEqual(Array.from({ length: 1001 }, () => ['GET', 'POST']).flat())
  expect([here.ledgerEvents().length, await here.sync.unsyncedCount()]).toEqual([1000, 0])
})

test('the event of a session that another device deleted for good is deleted', async () => {
  const here = await openTestCalendar()
  const { app, sync } = here
  const [gone, back] = [await here.work('지운 기록'), await here.work('되살린 기록')]
  await sync.syncAllUnsynced()
  await app.db.execute(
    `INSERT INTO stray_events (session_id, calendar_event_id)
     SELECT session_id, calendar_event_id FROM calendar_sync`,
  )
  await app.db.execute('DELETE FROM sessions WHERE id = ?', [gone])
  expect(await sync.sweepEdits()).toBe(1)
  expect(here.ledgerEvents()).toMatchObject([{ extendedProperties: { private: { orvanelSessionId: back } } }])
  expect(await app.rows('stray_events')).toEqual([])
})

test('the event of a session that this device deletes for good is deleted, although a device that is off wrote it', async () => {
  const here = await openTestCalendar()
  const { app, sync } = here
  const ids: string[] = []
  for (let i = 0; i < 30; i++) ids.push(await here.work())
  const own = ids.pop()!
  await sync.syncAllUnsynced()
  await app.db.execute('DELETE FROM calendar_sync WHERE session_id <> ?', [own])
  await app.db.execute("UPDATE sessions SET origin_device_id = 'laptop' WHERE id <> ?", [own])
  for (const id of ids) {
    await app.sessions.trash(id)
    await app.sessions.purge(id)
  }
  // Emptying the trash delays no other change, and never takes more requests at once than other changes do.
  await here.editLog(own, '고침')
  here.sent()
  expect(await sync.sweepEdits()).toBe(25)
  expect(here.sent()).toEqual(['PATCH', ...Array(24).fill(['GET', 'DELETE']).flat()])
  await sync.sweepEdits()
  expect([texts(here), await app.rows('stray_events')]).toEqual([[['논문', '고침']], []])

  // This device has deleted its own event before the session.
  await app.sessions.trash(own)
  await sync.sweepEdits()
  await app.sessions.purge(own)
  here.sent()
  await sync.sweepEdits()
  expect(here.sent()).toEqual([])
})

test('a sweep changes at most 25 events, deletions first', async () => {
  const here = await openTestCalendar()
  const ids: string[] = []
  for (let i = 0; i < 28; i++) ids.push(await here.work())
  await here.sync.syncAllUnsynced()
  await here.editLog(ids[0]!, '고침')
  for (const id of ids.slice(1)) await here.app.sessions.trash(id)
  here.sent()
  expect(await here.sync.sweepEdits()).toBe(25)
  expect(here.sent()).toEqual(Array(25).fill('DELETE'))
  await here.sync.sweepEdits()
  expect(here.sent()).toEqual(['DELETE', 'DELETE', 'PATCH'])
})

describe('what happens during a request', () => {
  test('a rename and an edit reach the event with the next sweep', async () => {
    const here = await openTestCalendar()
    const { sync } = here
    const id = await here.work('하나')
    await during(
      here,
      'POST',
      () => sync.syncOne(id),
      () => rename(here, '책'),
    )
    await here.editLog(id, '둘')
    await during(
      here,
      'PATCH',
      () => sync.sweepEdits(),
      () => here.editLog(id, '셋'),
    )
    expect(texts(here)).toEqual([['책', '둘']])
    await sync.sweepEdits()
    expect([texts(here), await sync.sweepEdits()]).toEqual([[['책', '셋']], 0])
  })

  test('a session trashed while it is written loses its event, one restored while it is deleted gets one', async () => {
    const here = await openTestCalendar()
    const { app, sync } = here
    const id = await here.work('하나')
    await during(
      here,
      'POST',
      () => sync.syncOne(id),
      () => app.sessions.trash(id),
    )
    await during(
      here,
      'DELETE',
      () => sync.sweepEdits(),
      () => app.sessions.restore(id),
    )
    expect(texts(here)).toEqual([])
    await sync.syncAllUnsynced()
    expect(texts(here)).toEqual([['논문', '하나']])
  })
})

describe('another device', () => {
  const setStatus = (here: TestCalendar, id: string, status: string) =>
    here.app.db.execute('UPDATE sessions SET status = ? WHERE id = ?', [status, id])

  test('moves sessions to the trash before and during a retry: the others are still written', async () => {
    const here = await openTestCalendar()
    const ids = [await here.work('0'), await here.work('1'), await here.work('2'), await here.work('3')]
    await setStatus(here, ids[0]!, 'discarded')
    await during(
      here,
      'POST',
      () => here.sync.syncAllUnsynced(),
      () => setStatus(here, ids[2]!, 'discarded'),
    )
    expect(texts(here).map(([, log]) => log)).toEqual(['1', '3'])
    expect(await here.sync.unsyncedCount()).toBe(0)
  })

  test('restores a session that never got an event before its removal: it is written', async () => {
    const here = await openTestCalendar()
    const id = await here.work('하나')
    here.google.faults.refuse(/^POST .*\/events/, 500)
    await here.sync.syncOne(id)
    await here.app.sessions.trash(id)
    await setStatus(here, id, 'completed')
    await here.sync.sweepEdits()
    await here.sync.syncAllUnsynced()
    expect(texts(here)).toEqual([['논문', '하나']])
  })
})

describe('an event that the user deleted in Google', () => {
  test.each([200, 403, 404, 410] as const)('counts as deleted when a change is answered %i', async status => {
    const here = await openTestCalendar()
    const { app, sync } = here
    here.google.patchOfDeleted = status
    const [edited, restored, other] = [await here.work('a'), await here.work('b'), await here.work('c')]
    await sync.syncAllUnsynced()
    for (const event of here.ledgerEvents().slice(0, 2)) here.me.delete(here.ledgerId(), event.id!)

    await here.editLog(edited, 'a2')
    await here.editLog(other, 'c2')
    await app.sessions.trash(restored)
    await app.sessions.restore(restored)
    await sync.syncAllUnsynced()
    await sync.sweepEdits()
    expect(texts(here).map(([, log]) => log)).toEqual(['c2', 'b'])
    expect(await app.ledger.listTextDirty()).toEqual([])
  })

  test('is not assumed from the 403 of a rate limit', async () => {
    const here = await openTestCalendar()
    const id = await here.work('하나')
    await here.sync.syncOne(id)
    await here.editLog(id, '둘')
    here.google.faults.refuse(/^PATCH/, 403, googleError(403, 'rateLimitExceeded', 'Rate Limit Exceeded'))
    expect([await here.sync.sweepEdits(), await here.sync.sweepEdits()]).toEqual([0, 1])
    expect(texts(here)).toEqual([['논문', '둘']])
  })
})

test('an event that Google always refuses does not keep the others from being changed', async () => {
  const here = await openTestCalendar()
  const ids = [await here.work('a'), await here.work('b'), await here.work('c')]
  await here.sync.syncAllUnsynced()
  for (const [at, id] of ids.entries()) await here.editLog(id, `${at}`)
  const refuse = () => here.google.faults.refuse(/^PATCH/, 400, googleError(400, 'invalid', 'Invalid Value'))
  void refuse()
  expect(await here.sync.sweepEdits(1)).toBe(1)
  void refuse()
  expect(await here.sync.sweepEdits(1)).toBe(1)
  expect(texts(here).map(([, log]) => log)).toEqual(['a', '1', '2'])
})

test('a device finds the calendar although the user has hidden it', async () => {
  const here = await openTestCalendar()
  const hidden = here.me.addCalendar({ summary: '오르바넬', madeByClient: true, hidden: true })
  await here.sync.syncOne(await here.work())
  expect(here.me.events(hidden.id)).toHaveLength(1)
})

test('a deleted calendar fails one attempt and is then created again', async () => {
  const here = await openTestCalendar()
  await here.sync.syncOne(await here.work('전'))
  here.me.deleteCalendar(here.ledgerId())
  const id = await here.work('후')
  expect(await here.sync.syncOne(id)).toMatchObject({
    status: 'failed',
    lastError: '전용 캘린더를 찾을 수 없습니다. 다음 동기화에서 다시 만듭니다',
  })
  await here.sync.syncAllUnsynced()
  expect(texts(here)).toEqual([['논문', '후']])
})

test('of several calendars of the same name, the first in the list that the app created is used', async () => {
  const here = await openTestCalendar()
  here.me.addCalendar({ id: 'c', summary: '오르바넬' })
  for (const id of ['b', 'a']) here.me.addCalendar({ id, summary: '오르바넬', madeByClient: true })
  await here.sync.syncOne(await here.work())
  expect(['c', 'b', 'a'].map(id => here.me.events(id).length)).toEqual([0, 1, 0])
})

test('while not connected or offline, sessions wait and their rows are not rewritten each time', async () => {
  const here = await openTestCalendar({ connected: false })
  for (let i = 0; i < 5; i++) await here.work()
  const waiting = [
    { status: 'failed', attempts: 0, lastError: NOT_CONNECTED },
    ...Array(4).fill({ status: 'pending' }),
  ]
  expect(await here.sync.syncAllUnsynced()).toMatchObject(waiting)
  const upsert = vi.spyOn(here.app.ledger, 'upsert')
  expect(await here.sync.syncAllUnsynced()).toMatchObject(waiting)
  expect(upsert).toHaveBeenCalledTimes(1)

  await here.manager.connect()
  here.google.offline = true
  await here.sync.syncAllUnsynced()
  expect([await here.sync.unsyncedCount(), here.manager.status().state]).toEqual([5, 'connected'])
  here.google.offline = false
  await here.sync.syncAllUnsynced()
  expect([await here.sync.unsyncedCount(), here.ledgerEvents().length]).toEqual([0, 5])
})
