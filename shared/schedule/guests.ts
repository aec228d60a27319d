import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'

const ADDRESS = /^[^\s@,;<>]+@[^\s@,;<>]+\.[^\s@,;<>]+$/

/** Checked, lower-case addresses, each once. */
export function normalizeGuests(guests: unknown): string[] {
  if (!Array.isArray(guests) || guests.length > 200) throw refusal('enterUpTo200Guests')
  const addresses = Array.from(guests, guest => {
    const address = typeof guest === 'string' ? guest.trim().toLowerCase() : ''
    if (address.length > 254 || !ADDRESS.test(address)) throw refusal('checkTheGuestEmailAddresses')
    return address
  })
  return [...new Set(addresses)]
}

type Attended = Pick<CalendarEntry, 'attendees'>

export const guestEmails = (entry?: Attended | null): string[] =>
  (entry?.attendees ?? []).filter(guest => !guest.organizer).map(guest => guest.email.toLowerCase())

/**
 * The series' guests after those of one occurrence were changed to `desired`. Guests who are only on the master stay.
 */
export function seriesGuests(
  master: Attended,
  occurrence: Attended,
  desired?: string[],
): string[] | undefined {
  if (desired === undefined) return undefined
  const wanted = normalizeGuests(desired)
  const shown = guestEmails(occurrence)
  const kept = guestEmails(master).filter(guest => !shown.includes(guest) || wanted.includes(guest))
  const added = wanted.filter(guest => !shown.includes(guest))
  return [...new Set([...kept, ...added])]
}
