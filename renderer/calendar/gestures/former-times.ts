import type { CalendarEntry } from '#shared/records/calendar.ts'
import { sameTiming } from '#shared/schedule/days.ts'
import { key, type Timing } from '../entries/entry.ts'

/** The times of an entry before it was dragged to or from the all-day row, and the day on which it was grabbed. */
export interface FormerTimes {
  times: Timing
  dayOffset: number
}

/** By entry, kept while other pages are shown. `now` are the times that the last drag gave it. */
const formerTimes = new Map<string, FormerTimes & { now: Timing }>()

/** The times to restore if the entry is dragged back, unless it was changed since in another way. */
export function formerTimesOf(entry: CalendarEntry): FormerTimes | undefined {
  const former = formerTimes.get(key(entry))
  return former && sameTiming(former.now, entry) ? former : undefined
}

export function rememberTimes(entry: CalendarEntry, moved: Timing, dayOffset: number): void {
  const former = entry.allDay === moved.allDay ? formerTimesOf(entry) : { times: timingOf(entry), dayOffset }
  if (former) formerTimes.set(key(entry), { ...former, now: timingOf(moved) })
}

const timingOf = ({ allDay, start, end }: Timing): Timing => ({ allDay, start, end })
