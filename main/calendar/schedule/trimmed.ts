import { refusal } from '#shared/language/refusal.ts'
import { isRule, partsOf, untilBefore } from '#shared/schedule/recurrence.ts'
import type { GoogleEvent } from '../google/types.ts'
import { instant } from './checks.ts'
import { exceptionsBefore } from './exceptions.ts'

/**
 * The recurrence lines of a series that ends just before `cut`, or earlier if it already did. Trimming again
 * changes nothing.
 */
export function trimmed(master: GoogleEvent, cut: string): string[] {
  const lines = master.recurrence ?? []
  if (lines.filter(isRule).length !== 1) throw refusal('splitThisRecurrenceInGoogleCalendar')
  const allDay = Boolean(master.start?.date)
  const end = instant(cut, allDay)
  const until = untilBefore(end, allDay)
  return lines.flatMap(line => {
    if (!isRule(line)) return exceptionsBefore(line, Date.parse(end), master.start?.timeZone || 'UTC')
    const former = untilOf(line)
    const endsEarlier = former?.length === until.length && former < until
    return endsEarlier ? line : withUntil(line, until)
  })
}

/** An RRULE line with this end in place of its COUNT or UNTIL. */
export function withUntil(rule: string, until: string): string {
  const kept = partsOf(rule).filter(part => !/^(COUNT|UNTIL)=/.test(part))
  return `RRULE:${[...kept, `UNTIL=${until}`].join(';')}`
}

export const untilOf = (rule: string): string | undefined =>
  partsOf(rule)
    .find(part => part.startsWith('UNTIL='))
    ?.slice('UNTIL='.length)
