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
import { dayStartMs, instantsOf, moveEntry, startDay, type Timing, wallClockOf } from '../entries/entry.ts'
import type { Point } from './pointer-gesture.ts'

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
  if (entry.allDay) return moved
  const unmoved = localInput(moved.start, zone) === wallClockOf(entry, zone).start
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

/**
 * The new end of an entry after dragging the lower edge of its block on a day by some minutes. If the entry goes on after
 * that day, this edge is at midnight.
 */
export function resizedEnd(entry: CalendarEntry, minutes: number, day: string, zone: string): string {
  const { start, end } = instantsOf(entry)
  const moved = snap(minutes) * MINUTE_MS
  const edge = moved === 0 ? end : Math.min(end, dayStartMs(addDays(day, 1), zone))
  return new Date(Math.max(start + QUARTER * MINUTE_MS, edge + moved)).toISOString()
}

/** The edges of the grid's visible part. */
export type Area = Pick<DOMRect, 'top' | 'bottom' | 'left' | 'right'>

const EDGE = 4
const WAIT_MS = 600
const PIXELS_PER_MS = 0.25
const MAX_FRAME_MS = 32
/** A hand that holds still moves the pointer by less. */
const STILL = 10

/**
 * Scrolls during a gesture, but only while the pointer stands still at the upper or lower edge, or beyond it. A place
 * near the edge must not move away from a pointer on its way there, or from one that rests there before the release.
 */
export class EdgeWait {
  #at: Point = { x: 0, y: 0 }
  #side = 0
  #waited = 0
  #hasEntered = false

  /** How far to scroll in a frame. */
  step({ x, y }: Point, { top, bottom, left, right }: Area, elapsed: number): number {
    // An all-day event moved along its row, above the grid, doesn't scroll the hours.
    this.#hasEntered ||= y >= top
    const isBeside = x < left || x > right || !this.#hasEntered
    const side = isBeside ? 0 : Number(y > bottom - EDGE) - Number(y < top + EDGE)
    if (side !== this.#side || Math.hypot(x - this.#at.x, y - this.#at.y) > STILL) {
      this.#at = { x, y }
      this.#side = side
      this.#waited = 0
    }
    const frame = Math.min(MAX_FRAME_MS, elapsed)
    this.#waited += frame
    return this.#waited > WAIT_MS ? side * frame * PIXELS_PER_MS : 0
  }
}

const snap = (minutes: number) => Math.round(minutes / QUARTER) * QUARTER

const startMinute = (entry: CalendarEntry, zone: string) => minuteOf(wallClockOf(entry, zone).start)
