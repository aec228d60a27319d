import { addDays, spanDays } from '#shared/dates/date-key.ts'
import { localInput } from '#shared/dates/wall-clock.ts'
import { t } from '#shared/language/translate.ts'
import type { CalendarEntry, EventInput } from '#shared/records/calendar.ts'
import type { CalendarTask } from '#shared/records/item-list.ts'
import {
  addMinutes,
  atMinute,
  DAY_MINUTES,
  DEFAULT_MINUTES,
  MINUTE_MS,
  minuteOf,
  QUARTER,
} from '../entries/days.ts'
import { instantsOf, moveEntry, startDay, type Timing, wallClockOf } from '../entries/entry.ts'

/** The drop target under the pointer. In a day column, `minute` is the pointer's distance from 00:00. */
export type DropPlace =
  { kind: 'column'; day: string; minute: number } | { kind: 'all-day' | 'month'; day: string }

/** The point where an entry was grabbed, relative to its start. */
export interface Grab {
  dayOffset: number
  grabMinute: number
}

export function grabOf(entry: CalendarEntry | null, place: DropPlace | null, zone: string): Grab {
  if (!entry || !place) return { dayOffset: 0, grabMinute: 0 }
  const dayOffset = spanDays(startDay(entry, zone), place.day)
  if (entry.allDay || place.kind !== 'column') return { dayOffset, grabMinute: 0 }
  return { dayOffset, grabMinute: place.minute + dayOffset * DAY_MINUTES - startMinute(entry, zone) }
}

/** Moves an entry to a drop target, with the grabbed point under the pointer. Throws for a skipped time. */
export function placeEntry(entry: CalendarEntry, grab: Grab, place: DropPlace, zone: string): CalendarEntry {
  if (place.kind !== 'column') {
    const keepsDays = entry.allDay || place.kind === 'month'
    const day = keepsDays ? addDays(place.day, -grab.dayOffset) : place.day
    return moveEntry(entry, day, null, zone, entry.allDay || place.kind === 'all-day')
  }
  // An event that starts at 10:07 moves to 10:22, not to 10:15.
  const phase = entry.allDay ? 0 : startMinute(entry, zone) % QUARTER
  const moved = moveEntry(entry, place.day, phase + snap(place.minute - grab.grabMinute - phase), zone)
  const unmoved = !entry.allDay && localInput(moved.start, zone) === wallClockOf(entry, zone).start
  return unmoved ? entry : moved
}

/** The times for a task of the list at a drop target. Nothing else of the task is written. */
export function placeTask({ title }: CalendarTask, place: DropPlace, zone: string): EventInput {
  const text = { title, description: '', location: '' }
  if (place.kind !== 'column') return { ...text, allDay: true, start: place.day, end: addDays(place.day, 1) }
  const start = atMinute(place.day, snap(place.minute), zone)
  return { ...text, allDay: false, start, end: addMinutes(start, DEFAULT_MINUTES) }
}

export function placementHint(timing: Timing, zone: string): string {
  if (timing.allDay) return `${timing.start} – ${addDays(timing.end, -1)} · ${t('common.allDay')}`
  const { start, end } = wallClockOf(timing, zone)
  return `${start.replace('T', ' ')} – ${end.slice(11)}`
}

/** The new end of an entry after dragging its lower edge by some minutes. */
export function resizedEnd(entry: CalendarEntry, minutes: number): string {
  const { start, end } = instantsOf(entry)
  return new Date(Math.max(start + QUARTER * MINUTE_MS, end + snap(minutes) * MINUTE_MS)).toISOString()
}

const EDGE = 48
const STEP = 18
const FRAME_MS = 16

/** How far a frame scrolls while the pointer is near the top or bottom of the viewport; faster nearer the edge. */
export function edgeStep(y: number, top: number, bottom: number, elapsed: number): number {
  if (y < top || y > bottom) return 0
  const speed = y < top + EDGE ? (y - top - EDGE) / EDGE : Math.max(0, y - bottom + EDGE) / EDGE
  return (speed * Math.abs(speed) * STEP * Math.min(2 * FRAME_MS, elapsed)) / FRAME_MS
}

const snap = (minutes: number) => Math.round(minutes / QUARTER) * QUARTER

const startMinute = (entry: CalendarEntry, zone: string) => minuteOf(wallClockOf(entry, zone).start)
