import { fetchOrRefuse } from '#main/fetch-or-refuse.ts'

export const CONSENT_URL = 'https://accounts.google.com/o/oauth2/v2/auth'
export const TOKEN_URL = 'https://oauth2.googleapis.com/token'
export const USERINFO_URL = 'https://openidconnect.googleapis.com/v1/userinfo'
export const CALENDAR_API = 'https://www.googleapis.com/calendar/v3'

/** How long one request to Google may take. */
const REQUEST_TIMEOUT_MS = 15_000

export type Fetch = (address: string, init?: RequestInit) => Promise<Response>

/** The two ways in which the app reaches Google: its own requests, and pages opened in the user's browser. */
export interface GoogleAccess {
  fetch: Fetch
  openUrl(address: string): Promise<void>
}

export function reachGoogle(options: { standIn?: string; openUrl: GoogleAccess['openUrl'] }): GoogleAccess {
  const { standIn, openUrl } = options
  return { fetch: googleFetch(standIn), openUrl: address => openUrl(googleAddress(address, standIn)) }
}

/**
 * The origin of a stand-in for Google. A release ignores the variable, which could send the user's tokens elsewhere.
 */
export const standInOrigin = (development: boolean, env = process.env): string | undefined =>
  (development && env.ORVANEL_GOOGLE_ORIGIN) || undefined

/** Replaces the origin of a Google address with the stand-in's, when there is one. Other addresses stay as they are. */
export function googleAddress(address: string, standIn?: string): string {
  if (!standIn) return address
  const { origin, pathname, search } = new URL(address)
  return GOOGLE_ORIGINS.includes(origin) ? `${new URL(standIn).origin}${pathname}${search}` : address
}

/** `fetch` for Google's addresses. A request that gets no answer fails with a message for the user. */
export const googleFetch =
  (standIn?: string): Fetch =>
  (address, init) =>
    fetchOrRefuse('couldNotReachGoogle', googleAddress(address, standIn), init)

/** The signal of one request: the caller's, if any, and the time-out. */
export const withTimeout = (signal?: AbortSignal): AbortSignal =>
  AbortSignal.any([AbortSignal.timeout(REQUEST_TIMEOUT_MS), ...(signal ? [signal] : [])])

const GOOGLE_ORIGINS = [CONSENT_URL, TOKEN_URL, USERINFO_URL, CALENDAR_API].map(url => new URL(url).origin)
