import type { calendar_v3 } from '@googleapis/calendar'
import { invalid, refused } from './errors.ts'
import { instantOf, isZone, writeInZone } from './zones.ts'

export type EventTime = calendar_v3.Schema$EventDateTime

const DATE_TIME = /^(\d{4}-\d\d-\d\d)T\d\d:\d\d:\d\d(?:\.\d+)?(Z|[+-]\d\d:\d\d)?$/

/**
 * Checks a start or an end, and converts it to the form that Google returns: in the calendar's zone and in
 * whole seconds.
 */
export function checkedTime(time: EventTime | undefined, name: 'start' | 'end', zone: string): EventTime {
  const { date, dateTime, timeZone } = time ?? {}
  if (!date && !dateTime) throw refused(400, 'required', `Missing ${name} time.`)
  if (timeZone && !isZone(timeZone)) throw invalid(`Invalid time zone definition for ${name} time.`)
  if (date) {
    if (dateTime || !isDate(date)) throw invalid(`Invalid ${name} time.`)
    return { date, ...(timeZone && { timeZone }) }
  }
  const [, day, offset] = DATE_TIME.exec(String(dateTime)) ?? []
  const parsed = wholeSeconds(Date.parse(`${dateTime}${offset ? '' : 'Z'}`))
  if (!isDate(day) || Number.isNaN(parsed)) throw invalid(`Invalid ${name} time.`)
  if (!offset && !timeZone) throw missingZone(name)
  const instant = offset ? parsed : instantOf(parsed, timeZone!)
  return { dateTime: writeInZone(instant, zone), ...(timeZone && { timeZone }) }
}

export const missingZone = (name: 'start' | 'end') =>
  refused(400, 'required', `Missing time zone definition for ${name} time.`)

/** The instant of a checked time. A day begins at midnight in the calendar's zone. */
export const instantIn = (time: EventTime, zone: string): number =>
  time.date ? instantOf(Date.parse(time.date), zone) : Date.parse(time.dateTime!)

/** Reads `timeMin` or `timeMax`, which must have an offset. */
export function readBound(text: string): number {
  const instant = wholeSeconds(Date.parse(text))
  if (!DATE_TIME.exec(text)?.[2] || Number.isNaN(instant)) throw refused(400, 'badRequest', 'Bad Request')
  return instant
}

function isDate(text: unknown): boolean {
  return (
    typeof text === 'string' && /^\d{4}-\d\d-\d\d$/.test(text) && new Date(text).toJSON()?.startsWith(text)
  )
}

const wholeSeconds = (ms: number) => Math.floor(ms / 1000) * 1000
