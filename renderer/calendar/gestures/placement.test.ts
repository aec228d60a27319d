import { expect, test } from 'vitest'
import { event, march } from '#tests/support/calendar-page.ts'
import { task } from '#tests/support/records.ts'
import {
  type DropPlace,
  EdgeWait,
  grabOf,
  placeEntry,
  placementHint,
  placeTask,
  resizedEnd,
} from './placement.ts'

const column = (day: number, minute: number): DropPlace => ({ kind: 'column', day: `2026-03-${day}`, minute })
const allDay = (day: number): DropPlace => ({ kind: 'all-day', day: `2026-03-${day}` })
const month = (day: number): DropPlace => ({ kind: 'month', day: `2026-03-${day}` })

const odd = event('odd', { start: march(12, '10:07'), end: march(12, '10:52') })
const night = event('night', { start: march(12, '23:00'), end: march(13, '01:00') })
const trip = event('trip', { allDay: true, start: '2026-03-12', end: '2026-03-15' })

test.each([
  ['keeps its odd minutes', odd, column(12, 620), column(13, 640), '2026-03-13 10:22 – 11:07'],
  ['lands on the day before above 00:00', odd, column(12, 650), column(12, 5), '2026-03-11 23:22 – 00:07'],
  ['grabbed on its second day', night, column(13, 30), column(14, 90), '2026-03-14 00:00 – 02:00'],
  ['becomes one whole day', night, column(13, 30), allDay(10), '2026-03-10 – 2026-03-10 · 종일'],
  ['keeps its clock time in the month', night, month(13), month(20), '2026-03-19 23:00 – 01:00'],
  ['keeps its days and the grabbed one', trip, allDay(13), allDay(18), '2026-03-17 – 2026-03-19 · 종일'],
  ['becomes half an hour', trip, allDay(13), column(10, 842), '2026-03-10 14:00 – 14:30'],
])('a dragged entry %s', (_, entry, from, to, hint) => {
  expect(placementHint(placeEntry(entry, grabOf(entry, from, 'UTC'), to, 'UTC'), 'UTC')).toBe(hint)
})

test('an entry dropped where it was keeps its seconds, so that nothing is written', () => {
  const entry = event('exact', { start: '2026-03-12T09:00:30Z' })
  expect(placeEntry(entry, grabOf(entry, column(12, 560), 'UTC'), column(12, 564), 'UTC')).toBe(entry)
})

test('a task can be dropped right before a clock change, but not inside it', () => {
  const drop = (minute: number) =>
    placeTask(task(), { kind: 'column', day: '2026-03-08', minute }, 'America/New_York')
  expect(placementHint(drop(93), 'America/New_York')).toBe('2026-03-08 01:30 – 03:00')
  expect(() => drop(135)).toThrow('존재하지 않는')
})

test.each([
  ['09:00–10:00', 22, march(12, '10:15'), event('a'), 12],
  ['09:00–10:00', 23, march(12, '10:30'), event('a'), 12],
  ['09:00–10:00', -200, march(12, '09:15'), event('a'), 12],
  ['23:00–24:00, which goes on for an hour,', -28, march(12, '23:30'), night, 12],
  ['23:00–24:00, which goes on for an hour,', -7, night.end, night, 12],
  ['00:00–01:00, which began an hour before,', -28, march(13, '00:30'), night, 13],
])('the lower edge of %s dragged by %i px ends at %s', (_, pixels, end, entry, day) => {
  expect(resizedEnd(entry, pixels, `2026-03-${day}`, 'UTC')).toBe(end)
})

/** How far half a second scrolls, for a pointer that came from `from` and has been at `y` for `waited` ms. */
function scrolled(y: number, waited: number, { from = 300, drift = 0 } = {}): number {
  const wait = new EdgeWait()
  const area = { top: 100, bottom: 800, left: 0, right: 1000 }
  const step = (frame: number, y: number) => wait.step({ x: 10 + drift * frame, y }, area, 20)
  step(0, from)
  const before = waited / 20
  for (let frame = 0; frame < before; frame++) expect(step(frame, y)).toBe(0)
  return Array.from({ length: 25 }, (_, frame) => step(before + frame, y)).reduce(
    (sum, pixels) => sum + pixels,
  )
}

test.each([
  ['is near the upper edge', 110, 2000, {}, 0],
  ['is near the lower edge', 790, 2000, {}, 0],
  ['rests beyond the edge for a moment', 850, 100, {}, 0],
  ['moves along the edge', 90, 400, { drift: 7 }, 0],
  ['waits above the grid, where the gesture began', 90, 2000, { from: 80 }, 0],
  ['waits at the lower edge', 799, 600, {}, 125],
  ['waits beyond the upper edge', 40, 600, {}, -125],
])('a pointer that %s', (_, y, waited, path, pixels) => {
  expect(scrolled(y, waited, path)).toBeCloseTo(pixels)
})
