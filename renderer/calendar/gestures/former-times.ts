import type { CalendarEntry } from '#shared/records/calendar.ts'
import { key, type Timing } from '../entries/entry.ts'

/** The times of an entry before it was dragged to or from the all-day row, and the day on which it was grabbed. */
export interface FormerTimes {
  times: Timing
  dayOffset: number
}

/** By entry and the times that a drag gave it, since it may not be saved. Kept while other pages are shown. */
const formerTimes = new Map<string, FormerTimes | undefined>()

/** The times to restore if the entry is dragged back, unless it was changed since in another way. */
export const formerTimesOf = (entry: CalendarEntry): FormerTimes | undefined =>
  formerTimes.get(placeOf(entry, entry))

export function rememberTimes(entry: CalendarEntry, moved: Timing, dayOffset: number): void {
  const { allDay, start, end } = entry
  const former = allDay === moved.allDay ? formerTimesOf(entry) : { times: { allDay, start, end }, dayOffset }
  formerTimes.set(placeOf(entry, moved), former)
}

// Google may write the same instant in another way.
const placeOf = (entry: CalendarEntry, { allDay, start, end }: Timing): string =>
  `${key(entry)} ${allDay} ${Date.parse(start)} ${Date.parse(end)}`
