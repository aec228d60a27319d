import { refusal } from '#shared/language/refusal.ts'

let zone = ''
let zoneReadAt = Number.NEGATIVE_INFINITY

/** The time zone of this device, which changes when the user travels. Read once a second at most, since that is slow. */
export function deviceZone(): string {
  const now = Date.now()
  // The clock may have been set back.
  if (Math.abs(now - zoneReadAt) >= 1000) {
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
    // Chromium's name for a zone that it doesn't recognise, as on some Windows devices. `Intl` refuses it.
    zone = timeZone === 'Etc/Unknown' ? 'UTC' : timeZone
    zoneReadAt = now
  }
  return zone
}

/** What a clock in the zone shows at an instant: all with two digits, the year with four, the hour from 00 to 23. */
export function zoneParts(instant: string | Date, timeZone: string) {
  const parts = Object.fromEntries(
    clockOf(timeZone)
      .formatToParts(new Date(instant))
      .map(({ type, value }) => [type, value]),
  ) as Record<'year' | 'month' | 'day' | 'hour' | 'minute', string>
  return { ...parts, year: parts.year.padStart(4, '0') }
}

/** The same in the form of a date-time field: 2026-03-12T14:00. */
export function localInput(instant: string | Date, zone = deviceZone()): string {
  const { year, month, day, hour, minute } = zoneParts(instant, zone)
  return `${year}-${month}-${day}T${hour}:${minute}`
}

/**
 * The instant at which a clock in the zone shows a time; the first one where clocks go back and show it
 * twice. A time that the clocks skip has no instant: then `shiftGap` moves it on by the length of the gap.
 */
export function inputInstant(text: string, zone = deviceZone(), shiftGap = false): string {
  const wall = asUtc(text)
  // The zone's offset at this time is the same as a day earlier or a day later.
  const candidates = [-DAY_MS, 0, DAY_MS]
    .map(shift => wall - (asUtc(shownAt(wall + shift, zone)) - (wall + shift)))
    .sort((a, b) => a - b)
  const found =
    candidates.find(at => shownAt(at, zone) === text) ??
    (shiftGap ? candidates.find(at => shownAt(at, zone) > text) : undefined)
  if (found === undefined) throw refusal('thisDateOrTimeDoesNotExistInThe')
  return new Date(found).toISOString()
}

const DAY_MS = 86_400_000

function asUtc(text: string): number {
  // Browsers read other forms in ways of their own.
  const ms = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(text) ? Date.parse(`${text}:00Z`) : Number.NaN
  if (Number.isNaN(ms)) throw refusal('thisDateOrTimeDoesNotExistInThe')
  return ms
}

const shownAt = (ms: number, zone: string) => localInput(new Date(ms), zone)

/** Creating one takes far longer than using it. */
const clocks = new Map<string, Intl.DateTimeFormat>()

function clockOf(zone: string): Intl.DateTimeFormat {
  const clock =
    clocks.get(zone) ??
    new Intl.DateTimeFormat('en-US', {
      timeZone: zone,
      hourCycle: 'h23',
      year: 'numeric',
      month: '2-digit',
      day: '2-digit',
      hour: '2-digit',
      minute: '2-digit',
    })
  clocks.set(zone, clock)
  return clock
}
