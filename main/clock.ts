/** Services ask a clock for the time, so that tests can set it. */
export interface Clock {
  now(): Date
}

/** The system's clock. Its dates are in the zone to which the user has travelled. */
export const systemClock: Clock = {
  now() {
    // Not at each call, since a long list asks for the day of each task.
    if (performance.now() - zoneReadAt > 1000) readZone()
    return new Date()
  },
}

let zoneReadAt = Number.NEGATIVE_INFINITY

/** Has Node read the system's time zone again, which it otherwise caches until `TZ` is set or deleted. */
export function readZone(): void {
  zoneReadAt = performance.now()
  if (process.env.TZ === undefined) delete process.env.TZ
}
