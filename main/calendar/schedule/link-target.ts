import { refusal } from '#shared/language/refusal.ts'
import type { CalendarEntry } from '#shared/records/calendar.ts'
import { DAY_MS } from '#shared/schedule/days.ts'
import { noteLinks } from '#shared/schedule/note-links.ts'
import type { ScheduleApi } from './schedule-api.ts'

export type LinkedEvent = Pick<CalendarEntry, 'calendarId' | 'id' | 'start'>

export interface EventLinks {
  linkTarget(event: LinkedEvent, address: string): Promise<string>
}

/** The address of a link in an event's notes: a window can only open addresses that the notes contain. */
export async function linkTarget(
  schedule: Pick<ScheduleApi, 'events'>,
  { calendarId, id, start }: LinkedEvent,
  address: string,
): Promise<string> {
  const dayFrom = (days: number) => new Date(Date.parse(start) + days * DAY_MS).toISOString()
  const entries = await schedule.events(calendarId, dayFrom(-1), dayFrom(1))
  const notes = entries.find(entry => entry.id === id)?.description ?? ''
  if (!noteLinks(notes).includes(address)) throw refusal('linkNotInItem')
  return address
}
