// Random edits of random series, compared with a slow expander that checks every single day.
import { expect, test } from 'vitest'
import { clockTime, DAY, instantOf, writeInZone } from '#local/google/zones.ts'
import { refusalText } from '#shared/language/refusal.ts'
import { dice } from '#tests/support/dice.ts'
import type { GoogleEvent } from '../google/types.ts'
import { type AccountCalendar, entryOf } from './entry.ts'
import { seriesBody } from './series-body.ts'
import { inputOf, ME } from './testing.ts'
import { trimmed } from './trimmed.ts'

const HORIZON = 900
const HOUR = 3_600_000
const REFUSALS = [
  refusalText('changeTheDayOfThisSeriesInGoogleCalendar'),
  refusalText('splitThisRecurrenceInGoogleCalendar'),
]
const WEEKDAYS = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA']

// A start is a local time in the series' zone, in milliseconds; a day is its midnight.

const weekdayOf = (at: number) => WEEKDAYS[new Date(at).getUTCDay()]!
const dateOf = (at: number) => new Date(at).getUTCDate()
const monthOf = (at: number) => new Date(at).getUTCFullYear() * 12 + new Date(at).getUTCMonth()
const weekOf = (at: number, weekStart: string) => Math.floor((at / DAY + 4 - WEEKDAYS.indexOf(weekStart)) / 7)
const nthOf = (at: number) => Math.ceil(dateOf(at) / 7)
const isLastOfMonth = (at: number) => monthOf(at + 7 * DAY) > monthOf(at)

/** Whether a rule that begins on `first` has an occurrence on a day. */
function occursOn(rule: Record<string, string>, first: number, day: number): boolean {
  const { FREQ, INTERVAL = 1, BYDAY, WKST = 'MO' } = rule
  const every = (units: number) => units % Number(INTERVAL) === 0
  if (FREQ === 'DAILY') return every((day - first) / DAY)
  if (FREQ === 'WEEKLY') {
    const weekdays = BYDAY?.split(',') ?? [weekdayOf(first)]
    return every(weekOf(day, WKST) - weekOf(first, WKST)) && weekdays.includes(weekdayOf(day))
  }
  const months = monthOf(day) - monthOf(first)
  if (!BYDAY)
    return dateOf(day) === dateOf(first) && (FREQ === 'MONTHLY' ? every(months) : every(months / 12))
  const which = BYDAY.startsWith('-1') ? isLastOfMonth(day) : nthOf(day) === Number(BYDAY[0])
  return every(months) && which && weekdayOf(day) === BYDAY.slice(-2)
}

function expand({ start, recurrence = [] }: GoogleEvent) {
  const zone = start!.timeZone ?? 'UTC'
  const begins = start!.date ? Date.parse(start!.date) : clockTime(Date.parse(start!.dateTime!), zone)
  const midnight = begins - (begins % DAY)
  const rule = Object.fromEntries(
    recurrence![0]!
      .slice(6)
      .split(';')
      .map(part => part.split('=')),
  )
  const last = rule.UNTIL && readStamp(rule.UNTIL)
  const until = last && !start!.date ? clockTime(last, zone) : last
  const byRule: number[] = []
  for (let day = midnight; day < midnight + HORIZON * DAY; day += DAY) {
    const at = day + (begins % DAY)
    if (until && at > until) break
    if (occursOn(rule, midnight, day)) byRule.push(at)
  }
  const ruled = byRule.slice(0, Number(rule.COUNT ?? byRule.length))
  const listed = (kind: string) =>
    recurrence!
      .filter(line => line.startsWith(kind))
      .flatMap(line => line.split(':')[1]!.split(',').map(readStamp))
  const cancelled = listed('EXDATE')
  const starts = [...ruled, ...listed('RDATE')].filter(at => !cancelled.includes(at))
  return { ruled, starts: [...new Set(starts)].sort((a, b) => a - b), cancelled }
}

const readStamp = (text: string) =>
  Date.parse(
    text.replace(
      /^(....)(..)(..)(?:T(..)(..)(..))?Z?$/,
      (_, year, month, day, hour = '00', minute = '00', second = '00') =>
        `${year}-${month}-${day}T${hour}:${minute}:${second}Z`,
    ),
  )
const stampOf = (at: number, allDay: boolean) =>
  new Date(at)
    .toISOString()
    .replace(/[-:]|\..*/g, '')
    .slice(0, allDay ? 8 : 15)

const calendar: AccountCalendar = {
  id: ME,
  title: '',
  color: '',
  timeZone: 'Asia/Seoul',
  writable: true,
  primary: true,
  selected: true,
  kind: 'calendar',
}
const read = (event: GoogleEvent) => ({ event, entry: entryOf(event, calendar)! })

/** Event times for a local start and a length. */
const timesOf = (at: number, length: number, allDay: boolean, timeZone: string) => {
  const time = (clock: number) =>
    allDay
      ? { date: new Date(clock).toISOString().slice(0, 10) }
      : { dateTime: writeInZone(instantOf(clock, timeZone), timeZone), timeZone }
  return { start: time(at), end: time(at + length) }
}

function randomSeries(random: (sides: number) => number) {
  const pick = <Value>(...values: Value[]): Value => values[random(values.length)]!
  const allDay = random(3) === 0
  // All-day events have no time zone, so the calendar's is used.
  const zone = allDay ? calendar.timeZone : pick('Asia/Seoul', 'America/New_York')
  const day = Date.parse('2026-01-01') + random(400) * DAY
  const begins = allDay ? day : day + (9 + random(10)) * HOUR
  const frequency = pick('DAILY', 'WEEKLY', 'WEEKLY', 'MONTHLY', 'MONTHLY', 'YEARLY')
  const parts = [`FREQ=${frequency}`]
  if (random(2)) parts.push(`INTERVAL=${1 + random(3)}`)
  if (frequency === 'WEEKLY' && random(3)) {
    const others = WEEKDAYS.filter(() => random(4) === 0)
    parts.push(`BYDAY=${[...new Set([weekdayOf(day), ...others])].join(',')}`)
  }
  if (frequency === 'MONTHLY') {
    const last = isLastOfMonth(day) ? [`BYDAY=-1${weekdayOf(day)}`] : []
    parts.push(pick(`BYMONTHDAY=${dateOf(day)}`, `BYDAY=${nthOf(day)}${weekdayOf(day)}`, ...last))
  }
  if (random(4) === 0) parts.push('WKST=SU')
  const end = random(3)
  const last = begins + random(500) * DAY
  if (end === 1) parts.push(`COUNT=${1 + random(12)}`)
  if (end === 2)
    parts.push(`UNTIL=${allDay ? stampOf(last, true) : `${stampOf(instantOf(last, zone), false)}Z`}`)

  const length = allDay ? DAY * (1 + random(2)) : HOUR
  const event = {
    id: 'series',
    etag: '1',
    summary: 'a',
    ...timesOf(begins, length, allDay, zone),
    recurrence: [`RRULE:${parts.join(';')}`],
  }
  const { ruled } = expand(event)
  const added = ruled.map(at => at + DAY).filter(at => !ruled.includes(at) && random(12) === 0)
  const exceptions = {
    EXDATE: ruled.filter(() => random(6) === 0),
    RDATE: /DAILY|WEEKLY/.test(frequency) ? added : [],
  }
  for (const [kind, days] of Object.entries(exceptions)) {
    const form = allDay ? 'VALUE=DATE' : `TZID=${zone}`
    if (days.length > 0)
      event.recurrence.push(`${kind};${form}:${days.map(at => stampOf(at, allDay)).join(',')}`)
  }
  return { event, zone, allDay, length }
}

/** One occurrence, which may have been moved before, and the user's edit of it. */
function randomEdit(random: (sides: number) => number, { allDay }: { allDay: boolean }, chosen: number) {
  const midnight = (at: number) => at - (at % DAY)
  const shift = (random(5) - 2) * DAY + (allDay ? 0 : (random(5) - 2) * HOUR)
  const lies = random(5) === 0 ? chosen + shift : chosen
  const days = random(3) === 0 ? 0 : random(19) - 9
  const converts = random(6) === 0
  const hours = allDay || converts || random(2) ? 0 : random(7) - 3
  const time = converts ? (allDay ? 10 * HOUR : 0) : (lies % DAY) + hours * HOUR
  const target = midnight(lies) + days * DAY + time
  return {
    lies,
    target,
    allDay: allDay !== converts,
    entire: random(2) === 0,
    /** The new start of the series' occurrence: a day or time that the user didn't change stays its own. */
    goal:
      (days === 0 ? midnight(chosen) : midnight(target)) + (converts || hours !== 0 ? time : chosen % DAY),
  }
}

/**
 * Whether no rule may exist for the result: a rule that skips weeks can't split its weekdays between two
 * weeks, and a month can lack a day.
 */
function mayBeRefused(rule: string, chosen: number, goal: number): boolean {
  if (rule.includes('WEEKLY')) return /INTERVAL=[23]/.test(rule) && /BYDAY=..,/.test(rule)
  return rule.includes('COUNT') && Math.max(dateOf(chosen), dateOf(goal)) > 28
}

test('every occurrence moves as the edited one did, and cancelled ones don’t reappear', () => {
  const random = dice(Number(process.env.SEED ?? 20260302))
  const runs = Number(process.env.RUNS ?? 500)
  let refused = 0
  for (let run = 0; run < runs; run++) {
    const series = randomSeries(random)
    const { event, zone, length } = series
    const rule = event.recurrence[0]!
    const old = expand(event)
    const end = old.ruled[0]! + (HORIZON - 60) * DAY
    const chosen = old.starts[random(Math.min(old.starts.length, 15))]
    if (chosen === undefined || chosen > end - 20 * DAY) continue
    const { lies, target, goal, allDay, ...choice } = randomEdit(random, series, chosen)
    const entire = choice.entire || chosen === old.ruled[0]

    const { recurrence, ...fields } = event
    const { start: originalStartTime } = timesOf(chosen, length, series.allDay, zone)
    const instance = { ...fields, id: 'one', recurringEventId: 'series', originalStartTime }
    const before = { ...instance, ...timesOf(lies, length, series.allDay, zone) }
    const after = { ...instance, ...timesOf(target, allDay ? DAY : HOUR, allDay, zone), summary: 'b' }
    const edit = inputOf(read(after).entry)
    const place = [chosen, lies, target].map(at => new Date(at).toISOString().slice(0, 16)).join(' → ')
    const told = `run ${run}: ${entire ? 'all' : 'following'}, ${place}, ${recurrence.join(' ')}`

    let changed: GoogleEvent
    try {
      changed = { ...event, ...seriesBody(read(event), read(before), edit, entire) }
    } catch (error) {
      expect(REFUSALS, told).toContain((error as Error).message)
      const isAdded = !old.ruled.includes(chosen)
      expect((isAdded && !entire) || mayBeRefused(rule, chosen, entire ? goal : target), told).toBe(true)
      refused++
      continue
    }

    if (!entire) {
      const former = { ...event, recurrence: trimmed(event, Object.values(originalStartTime)[0]!) }
      expect(expand(former).starts, told).toEqual(old.starts.filter(at => at < chosen))
    }
    const lands = entire ? goal : target
    const moving = entire ? old.starts : old.ruled.filter(at => at >= chosen)
    const now = expand(changed).starts.filter(at => at < end)
    expect(now, told).toContain(lands)
    if (/DAILY|WEEKLY/.test(rule)) {
      const wanted = moving.map(at => at + lands - chosen)
      expect(now, told).toEqual(wanted.filter(at => at < end))
      continue
    }

    const monthAfter = (at: number) => monthOf(at) + monthOf(lands) - monthOf(chosen)
    const cancelled = entire ? old.cancelled.map(monthAfter) : []
    expect(
      now.map(monthOf).filter(month => cancelled.includes(month)),
      told,
    ).toEqual([])
    if (Math.max(dateOf(chosen), dateOf(lands)) > 28) continue
    const isEarly = (month: number) => month < monthOf(end)
    expect(now.map(monthOf).filter(isEarly), told).toEqual(moving.map(monthAfter).filter(isEarly))
  }
  expect(refused / runs).toBeLessThan(0.1)
})
