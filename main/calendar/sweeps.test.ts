import { randomUUID } from 'node:crypto'
import { describe, expect, test, vi } from 'vitest'
import { openTestCalendar, type TestCalendar } from '#tests/support/device-calendar.ts'
import type { Fetch } from './google/addresses.ts'

type Services = ReturnType<TestCalendar['launch']>

async function sweep({ sync, projection }: Services) {
  await sync.syncAllUnsynced()
  await sync.sweepEdits()
  await projection.sweep()
}

/** Edits that together need every kind of write. After each one, the events must be those of `expected`. */
async function* edits(here: TestCalendar): AsyncGenerator<string[]> {
  const { items, sessions } = here.app
  const session = await here.work('기록')
  yield ['기록']
  await here.editLog(session, '고친 기록')
  yield ['고친 기록']
  await sessions.trash(session)
  yield []

  const task = await items.create({ title: '초고', dueDate: '2026-03-10' })
  yield ['초고']
  await items.setText(task.id, '퇴고', '')
  yield ['퇴고']
  here.me.delete(here.planId(), here.planEvents()[0]!.id!)
  await items.setText(task.id, '교정', '')
  yield ['교정']
  await items.setDue(task.id, null)
  yield []

  const times = { start: '2026-03-10T01:00:00.000Z', end: '2026-03-10T02:00:00.000Z' }
  const block = await items.saveTimebox({ id: randomUUID(), itemId: task.id, ...times, seen: null })
  yield ['교정']
  here.me.delete(here.planId(), here.planEvents()[0]!.id!)
  await items.setText(task.id, '인쇄', '')
  yield ['인쇄']
  await items.removeTimebox(block.id, block)
  yield []
}

/** Two calendars are created; the ten edits take twelve writes. */
const WRITES = 14

describe.each(['its answer is lost', 'the app is killed'])('exactly one event remains when %s', mishap => {
  test.each(Array.from({ length: WRITES }, (_, index) => index + 1))('after write %i', async nth => {
    const here = await openTestCalendar()
    // A search must not take an empty page for "there is none".
    here.google.pages = { size: 1, emptyFirst: true }
    const killed = Promise.withResolvers<void>()
    let writes = 0
    let struck = false
    const fetch: Fetch = async (address, init) => {
      const response = await here.google.fetch(address, init)
      if (init?.method === 'GET' || ++writes !== nth) return response
      struck = true
      if (mishap === 'its answer is lost') throw new Error('lost')
      killed.resolve()
      return new Promise(() => {})
    }

    let services = here.launch(fetch)
    for await (const expected of edits(here)) {
      await Promise.race([sweep(services), ...(writes < nth ? [killed.promise] : [])])
      if (struck) {
        if (mishap === 'the app is killed') services = here.launch(fetch)
        struck = false
        await sweep(services)
      }
      const events = [...here.ledgerEvents(), ...here.planEvents()]
      expect(events.map(event => event.description ?? event.summary)).toEqual(expected)
    }
    expect(writes).toBeGreaterThanOrEqual(WRITES)
    expect(here.me.calendars()).toHaveLength(3)
    expect([await here.sync.unsyncedCount(), await here.projection.pendingCount()]).toEqual([0, 0])
  })
})

test('a sweep with nothing to do reads no rows, and scans no table to find that out', async () => {
  const here = await openTestCalendar()
  for await (const _ of edits(here)) await sweep(here)
  await here.work()
  await sweep(here)
  here.sent()

  const { db } = here.app
  const reads = [vi.spyOn(db, 'getAll'), vi.spyOn(db, 'getOptional')] as const
  await sweep(here)
  await Promise.all([here.sync.unsyncedCount(), here.projection.pendingCount()])
  expect(reads[0].mock.settledResults.flatMap(({ value }) => value)).toEqual([])
  expect(here.sent()).toEqual([])

  const queries = reads.flatMap(read => [...read.mock.calls])
  const partial = await db.getAll<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'index' AND sql LIKE '%WHERE%'",
  )
  const plans = await Promise.all(
    queries.map(([sql, params]) => db.getAll<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`, params)),
  )
  // These two contain nothing but work to do.
  const wide = plans
    .flat()
    .map(({ detail }) => detail)
    .filter(
      detail =>
        /^SCAN (?!stray_events|ps_crud)|sessions_status/.test(detail) &&
        !partial.some(({ name }) => detail.endsWith(name)),
    )
  expect([queries.length > 4, wide]).toEqual([true, []])
})
