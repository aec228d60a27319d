const TRASH_DAYS = 30
const DAY_MS = 86_400_000

/**
 * When something thrown away at `binned` goes for good. What lay there before the trash of this profile began, at
 * `since`, gets its full time from then.
 */
export const purgeAt = (binned: string, since: string): string =>
  new Date(Math.max(Date.parse(binned), Date.parse(since)) + TRASH_DAYS * DAY_MS).toISOString()

export const isExpired = (binned: string, since: string, now: Date): boolean =>
  purgeAt(binned, since) <= now.toISOString()
