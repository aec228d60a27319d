import { expect, test } from 'vitest'
import { account, event, march, source, stubWindow } from '#tests/support/calendar-page.ts'
import { decodeCalendarCache, MAX_AGE, MAX_LENGTH, readCalendarCache, saveCalendarCache } from './snapshot.ts'

const savedAt = Date.parse(march(12, '08:00'))
const snapshot = {
  mode: 'local' as const,
  first: '2026-02-23',
  end: '2026-04-06',
  zone: 'Asia/Seoul',
  savedAt,
  accounts: [account('primary')],
  sources: [source('own')],
  entries: [event('a')],
}
const entry = (fields: object) => ({ entries: [event('a'), { ...event('b'), ...fields }] })

test.each([
  ['an event whose end equals its start', entry({ end: march(12, '09:00') }), true],
  ['seven days old', { savedAt: savedAt - MAX_AGE }, true],
  ['older', { savedAt: savedAt - MAX_AGE - 1 }, false],
  ['from the future', { savedAt: savedAt + 60_001 }, false],
  ['43 days', { end: '2026-04-07' }, true],
  ['44 days', { end: '2026-04-08' }, false],
  ['a day that does not exist', { first: '2026-02-29' }, false],
  ['an unknown zone', entry({ timeZone: 'Mars/Olympus' }), false],
  ['an event that ends before it starts', entry({ end: march(12, '08:00') }), false],
  ['an all-day event with a time', entry({ allDay: true }), false],
  ['an unknown answer', entry({ attendees: [{ email: 'a@b.c', responseStatus: 'perhaps' }] }), false],
  ['a calendar that is null', { sources: [null] }, false],
])('a stored snapshot: %s', (_, fields, accepted) => {
  stubWindow()
  const stored = { ...snapshot, ...fields }
  expect(decodeCalendarCache(JSON.stringify(stored))).toEqual(accepted ? stored : null)
})

test('a snapshot too long to store removes the older one', () => {
  stubWindow()
  saveCalendarCache(snapshot)
  expect(readCalendarCache()).toEqual([snapshot])
  saveCalendarCache({ ...snapshot, entries: [event('a', { location: 'x'.repeat(MAX_LENGTH) })] })
  expect(readCalendarCache()).toEqual([])
})

test('a month of long meetings is stored with the beginnings of their descriptions, which can’t be saved', () => {
  stubWindow()
  const self = {
    email: 'me@example.com',
    responseStatus: 'declined' as const,
    optional: false,
    organizer: false,
  }
  const attendees = Array.from({ length: 40 }, (_, at) => ({ ...self, self: at === 0 }))
  const long = (_: unknown, at: number) => event(`${at}`, { description: 'x'.repeat(8000), attendees })
  const others = [event('described', { description: 'x'.repeat(8000) }), event('short')]
  saveCalendarCache({ ...snapshot, entries: [...Array.from({ length: 225 }, long), ...others] })
  const [stored] = readCalendarCache()
  expect(stored?.entries.length).toBe(227)
  const editable = stored?.entries.filter(({ readOnly }) => !readOnly)
  expect(editable?.map(({ id }) => id)).toEqual(['short'])
  expect(stored?.entries[0]).toMatchObject({ attendees: [{ self: true }], attendeesOmitted: true })
})
