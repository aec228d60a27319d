import { addDays } from '#shared/dates/date-key.ts'
import { deviceZone } from '#shared/dates/wall-clock.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { DAY_MINUTES, minuteOf, QUARTER } from './days.ts'
import { dayStartMs, instantsOf, overlaps, type Timing, wallClockOf } from './entry.ts'

/** The part of a timed entry on one day, in minutes, and its column among overlapping entries. */
export interface Segment<Entry = CalendarEntry> {
  entry: Entry
  top: number
  bottom: number
  column: number
  columns: number
}

/** Lays out a day's timed entries. Entries that overlap, directly or through others, share the width. */
export function dayEntries<Entry extends Timing & { id?: string }>(
  entries: readonly Entry[],
  day: string,
  zone = deviceZone(),
): Segment<Entry>[] {
  const [from, to] = [dayStartMs(day, zone), dayStartMs(addDays(day, 1), zone)]
  const minuteAt = (entry: Entry, edge: 'start' | 'end') => {
    const instant = instantsOf(entry)[edge]
    if (instant <= from) return 0
    return instant >= to ? DAY_MINUTES : minuteOf(wallClockOf(entry, zone)[edge])
  }
  const segments = entries
    .filter(entry => !entry.allDay && overlaps(instantsOf(entry), from, to))
    .map(entry => {
      const top = minuteAt(entry, 'start')
      return { entry, top, bottom: Math.max(top + QUARTER, minuteAt(entry, 'end')), column: 0, columns: 1 }
    })
    .sort(
      (a, b) => a.top - b.top || b.bottom - a.bottom || (a.entry.id ?? '').localeCompare(b.entry.id ?? ''),
    )
  assignColumns(segments)
  return segments
}

function assignColumns(segments: Segment<unknown>[]): void {
  let cluster: Segment<unknown>[] = []
  let columnEnds: number[] = []
  const finishCluster = () => {
    for (const segment of cluster) segment.columns = columnEnds.length
    cluster = []
    columnEnds = []
  }
  for (const segment of segments) {
    const isFree = (end: number) => end <= segment.top
    if (columnEnds.every(isFree)) finishCluster()
    const free = columnEnds.findIndex(isFree)
    segment.column = free === -1 ? columnEnds.length : free
    columnEnds[segment.column] = segment.bottom
    cluster.push(segment)
  }
  finishCluster()
}
