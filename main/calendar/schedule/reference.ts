// A calendar reference names a calendar and the account that has access to it.
import { refusal } from '#shared/language/refusal.ts'
import { isText, isUuid } from '#shared/records/reading.ts'

const PREFIX = 'orvanel-account:'

/** `primary`, or the UUID of an additional account. */
export function accountId(value: unknown): string {
  if (value !== 'primary' && !isUuid(value)) throw refusal('theGoogleAccountConnectionIsInvalid')
  return value
}

export const calendarReference = (account: string, calendar: string): string =>
  account === 'primary' ? calendar : `${PREFIX}${account}:${encodeURIComponent(calendar)}`

export function calendarTarget(reference: unknown): { account: string; calendar: string } {
  if (!isText(reference)) throw refusal('theCalendarIsInvalid')
  if (!reference.startsWith(PREFIX)) return { account: 'primary', calendar: reference }
  const [, id, encoded, ...more] = reference.split(':')
  const account = accountId(id)
  if (account === 'primary' || !encoded || more.length > 0) throw refusal('theCalendarIsInvalid')
  try {
    return { account, calendar: decodeURIComponent(encoded) }
  } catch {
    throw refusal('theCalendarIsInvalid')
  }
}
