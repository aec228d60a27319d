// The expander is large. Load this file, and those that import it, with `import()`: no launch should wait for it.
import { RRuleTemporal } from 'rrule-temporal'
import { addDays } from '#shared/dates/date-key.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { RepeatSpec } from '#shared/records/calendar.ts'
import { DAY_MS, isoDay } from './days.ts'
import { basicDay } from './recurrence.ts'
import { repeatRule } from './repeat-rule.ts'

const MOST_DAYS = 50_000

/** The days of a repeat from `first` to before `end`. Days are expanded in UTC, so no clock change moves one. */
export function repeatDays(spec: RepeatSpec, anchor: string, first: string, end: string): string[] {
  const line = repeatRule(spec, anchor)
  const beforeEnd = addDays(end, -1)
  const last = spec.until !== undefined && spec.until < beforeEnd ? spec.until : beforeEnd
  if (last < first) return []

  const rule = new RRuleTemporal({
    rruleString: `DTSTART:${basicDay(anchor)}T000000Z\n${line}`,
    // Its own limits would throw before ours is reached.
    maxIterations: 10_000_000,
    maxCandidateEvaluations: 10_000_000,
  })
  const days: string[] = []
  // In steps, so that a range of centuries is refused without being expanded in full.
  for (let from = isoDay(first); from <= isoDay(last); from = stepAfter(from)) {
    const to = new Date(Math.min(stepAfter(from).getTime() - 1, isoDay(last).getTime()))
    for (const at of rule.between(from, to, true)) {
      days.push(new Date(at.epochMilliseconds).toISOString().slice(0, 10))
    }
    if (days.length > MOST_DAYS) throw refusal('theRecurrenceRangeIsTooLarge')
  }
  return days
}

const stepAfter = (from: Date) => new Date(from.getTime() + (MOST_DAYS + 1) * DAY_MS)
