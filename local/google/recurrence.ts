import rrule from 'rrule'
import { invalid } from './errors.ts'
import type { EventTime } from './times.ts'
import { clockTime, DAY, instantOf } from './zones.ts'

/**
 * For a rule that never matches, rrule searches until the year 9999. The calendar repeats every 400 years, so
 * series are expanded 7,600 years later, where that search is short.
 */
const SHIFT = 19 * 146_097 * DAY

const RULE_PARTS: Record<string, RegExp> = {
  FREQ: /^(DAILY|WEEKLY|MONTHLY|YEARLY)$/,
  INTERVAL: /^[1-9]\d{0,3}$/,
  COUNT: /^[1-9]\d{0,5}$/,
  UNTIL: /^\d{8}(T\d{6}Z?)?$/,
  WKST: /^(MO|TU|WE|TH|FR|SA|SU)$/,
  BYDAY: /^(([+-]?[1-9]\d?)?(MO|TU|WE|TH|FR|SA|SU)(,(?!$)|$))+$/,
  ...Object.fromEntries(
    ['BYMONTH', 'BYMONTHDAY', 'BYYEARDAY', 'BYWEEKNO', 'BYSETPOS'].map(name => [
      name,
      /^[+-]?[1-9]\d{0,2}(,[+-]?[1-9]\d{0,2})*$/,
    ]),
  ),
}

/**
 * Checks the recurrence lines of a series, and writes its rules in another order and without `INTERVAL=1`, as
 * Google may.
 */
export function checkedRecurrence(lines: unknown, start: EventTime): string[] {
  if (!Array.isArray(lines)) throw invalidRule()
  return lines.map(String).map(line => {
    const [, kind, rule = ''] = /^(RRULE|EXRULE):(.+)$/.exec(line) ?? []
    if (!kind) {
      datesOf(line, start)
      return line
    }
    const parts = partsOf(rule)
    const known = Object.entries(parts).every(([name, value]) => RULE_PARTS[name]?.test(value))
    if (!known || !parts.FREQ || (parts.COUNT && parts.UNTIL)) throw invalidRule()
    lastStart(parts.UNTIL, start)
    const others = rule.split(';').filter(part => !part.startsWith('FREQ=') && part !== 'INTERVAL=1')
    return `${kind}:${[`FREQ=${parts.FREQ}`, ...others.reverse()].join(';')}`
  })
}

/**
 * The first starts of a series from `from` to `to`, both included. A timed start is an instant; a day is its
 * midnight in UTC.
 */
export function startsOf(
  lines: string[],
  start: EventTime,
  from: number,
  to: number,
  limit: number,
): number[] {
  const ofKind = (kind: string) => lines.filter(line => line.startsWith(kind))
  const excludedDates = new Set(ofKind('EXDATE').flatMap(line => datesOf(line, start)))
  const isExcluded = (at: number) =>
    excludedDates.has(at) || ofKind('EXRULE').some(line => expand(line, start, at, at, 1).length > 0)

  const rules = ofKind('RRULE')
  const listed = ofKind('RDATE').flatMap(line => datesOf(line, start))
  if (!rules.length) listed.push(Date.parse(start.date ?? start.dateTime!))
  const starts = new Set([
    ...rules.flatMap(line => expand(line, start, from, to, limit, isExcluded)),
    ...listed.filter(at => at >= from && at <= to && !isExcluded(at)),
  ])
  return [...starts].sort((a, b) => a - b).slice(0, limit)
}

/** `20260310` or `20260310T090000`, as a clock time; NaN for anything else. */
export function readStamp(stamp: string): number {
  const [, year, month, day, hour = '00', minute = '00', second = '00'] =
    /^(\d{4})(\d\d)(\d\d)(?:T(\d\d)(\d\d)(\d\d)Z?)?$/.exec(stamp) ?? []
  return year ? Date.parse(`${year}-${month}-${day}T${hour}:${minute}:${second}Z`) : Number.NaN
}

/** Local times are passed to rrule as if they were UTC: with a zone, its results depend on the zone of the process. */
function expand(
  line: string,
  start: EventTime,
  from: number,
  to: number,
  limit: number,
  isExcluded = (_at: number) => false,
): number[] {
  const rule = line.slice(line.indexOf(':') + 1)
  const last = Math.min(to, lastStart(partsOf(rule).UNTIL, start))
  const { until: _until, ...options } = rrule.RRule.parseString(rule)
  const first = start.date ? Date.parse(start.date) : clockTime(Date.parse(start.dateTime!), start.timeZone!)
  const found: number[] = []
  new rrule.RRule({ ...options, dtstart: new Date(first + SHIFT) }, true).all(date => {
    const clock = date.getTime() - SHIFT
    if (clock < from - DAY) return true
    const at = start.date ? clock : instantOf(clock, start.timeZone!)
    if (at >= from && at <= last && !isExcluded(at)) found.push(at)
    return at < last && found.length < limit
  })
  return found
}

function lastStart(until: string | undefined, start: EventTime): number {
  if (!until) return Number.POSITIVE_INFINITY
  const clock = readStamp(until) + (until.includes('T') ? 0 : DAY - 1000)
  if (Number.isNaN(clock)) throw invalidRule()
  return start.date || until.endsWith('Z') ? clock : instantOf(clock, start.timeZone!)
}

/** The starts in an RDATE or EXDATE line. */
function datesOf(line: string, start: EventTime): number[] {
  const [, parameters, stamps] = /^(?:RDATE|EXDATE)((?:;[^:]+)?):(.+)$/.exec(line) ?? []
  if (!stamps) throw invalidRule()
  const zone = partsOf(parameters ?? '').TZID ?? start.timeZone
  return stamps.split(',').map(stamp => {
    const clock = readStamp(stamp)
    if (Number.isNaN(clock) || stamp.includes('T') === Boolean(start.date)) throw invalidRule()
    try {
      return start.date || stamp.endsWith('Z') ? clock : instantOf(clock, zone!)
    } catch {
      throw invalidRule()
    }
  })
}

const partsOf = (text: string): Record<string, string> =>
  Object.fromEntries(text.split(';').map(part => part.split('=')))

const invalidRule = () => invalid('Invalid recurrence rule.')
