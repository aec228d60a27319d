// A "clock time" is the local time in a zone, in milliseconds as if it were UTC.

export const DAY = 86_400_000

const formats = new Map<string, Intl.DateTimeFormat>()

export function isZone(zone: unknown): zone is string {
  try {
    return typeof zone === 'string' && /^[A-Za-z]/.test(zone) && Boolean(formatOf(zone))
  } catch {
    return false
  }
}

export const clockTime = (instant: number, zone: string) => instant + offsetAt(instant, zone)

/**
 * For a local time that occurs twice, the first instant; one that the clocks skip moves later by the length
 * of the gap.
 */
export function instantOf(clock: number, zone: string): number {
  const byOffsetBefore = clock - offsetAt(clock - DAY, zone)
  if (clockTime(byOffsetBefore, zone) === clock) return byOffsetBefore
  const byOffsetAfter = clock - offsetAt(clock + DAY, zone)
  return clockTime(byOffsetAfter, zone) === clock ? byOffsetAfter : byOffsetBefore
}

/** RFC 3339 in whole seconds, with the zone's offset. */
export function writeInZone(instant: number, zone: string): string {
  const offset = offsetAt(instant, zone)
  const clock = new Date(instant + offset).toISOString().slice(0, 19)
  if (!offset) return `${clock}Z`
  return `${clock}${offset < 0 ? '-' : '+'}${new Date(Math.abs(offset)).toISOString().slice(11, 16)}`
}

function offsetAt(instant: number, zone: string): number {
  const [, sign, hours = 0, minutes = 0] = /GMT([+-])(\d\d):(\d\d)/.exec(formatOf(zone).format(instant)) ?? []
  return (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) * 60_000
}

function formatOf(timeZone: string): Intl.DateTimeFormat {
  let format = formats.get(timeZone)
  if (!format) {
    format = new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'longOffset' })
    formats.set(timeZone, format)
  }
  return format
}
