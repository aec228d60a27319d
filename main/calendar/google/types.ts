import type { calendar_v3 } from '@googleapis/calendar'

export type GoogleEvent = calendar_v3.Schema$Event

/** Google's own type lacks null, which removes a private property. */
export type EventPatch = Omit<GoogleEvent, 'extendedProperties'> & {
  extendedProperties?: { private?: Record<string, string | null> } | null
}

export type GoogleCalendarEntry = calendar_v3.Schema$CalendarListEntry

export type EventsQuery = calendar_v3.Params$Resource$Events$List

export type CalendarListQuery = calendar_v3.Params$Resource$Calendarlist$List

export interface GooglePage<Item> {
  items?: Item[]
  nextPageToken?: string | null
}

/** Stores the ids of the app's own calendars. */
export interface KeyValueStore {
  get(key: string): Promise<string | null>
  set(key: string, value: string): Promise<void>
  del(key: string): Promise<void>
}
