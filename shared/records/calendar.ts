/** This profile's connection to Google Calendar. */
export interface CalendarStatus {
  /** `no-credentials`: the build has no Google client; `not-connected`: no grant is held. */
  state: 'connected' | 'not-connected' | 'no-credentials'
  /** The grant may read and write the user's own events. */
  eventsAccess?: true
  timeZone?: string
  /** Who writes the calendar, if the account has a calendar server. */
  mode?: 'local' | 'server'
  canMigrate?: boolean
  migrationUnavailableReason?: string
}

export interface ScheduleAccount {
  /** `primary`, or the UUID of an additional account. */
  id: string
  email: string | null
  primary: boolean
  connected: boolean
  eventsAccess: boolean
  /** New at every connection; additional accounts only. */
  grantVersion?: string
}

/** One calendar of one account. `id` is the reference by which every schedule call names it. */
export interface CalendarSource {
  id: string
  accountId: string
  /** Google's own id. */
  providerId: string
  title: string
  color: string
  timeZone: string
  writable: boolean
  primary: boolean
  selected: boolean
  kind: 'ledger' | 'plan' | 'calendar'
}

/** The placeholder title of an event without one; never saved as a title. Windows translate it. */
export const UNTITLED_EVENT = '제목 없는 일정'

/** One event or occurrence. All-day events hold days, the end exclusive; timed ones RFC 3339 texts with an offset. */
export interface CalendarEntry {
  id: string
  calendarId: string
  etag: string
  title: string
  description: string
  location: string
  start: string
  end: string
  allDay: boolean
  readOnly: boolean
  recurring: boolean
  hasGuests: boolean
  timeboxId: string | null
  itemId: string | null
  /** Only on the task layer. */
  done?: boolean
  workspaceId: string | null
  sessionId?: string
  seriesId?: string
  /** The start that the series' rule gives this occurrence. */
  originalStart?: string
  timeZone: string
  /** A "this and following" change that has not been finished. */
  pendingSplit: boolean
  organizer?: { email: string; displayName?: string; self?: boolean; id?: string }
  attendees: CalendarAttendee[]
  attendeesOmitted: boolean
  canRespond: boolean
}

export interface CalendarAttendee {
  email: string
  displayName?: string
  responseStatus: 'needsAction' | 'accepted' | 'tentative' | 'declined'
  self: boolean
  organizer: boolean
  optional: boolean
}

export interface ScheduleSearchInput {
  query: string
  start?: string
  end?: string
  pageToken?: string
}

export interface SearchPage {
  entries: CalendarEntry[]
  nextPageToken?: string
}

export interface SearchBatchTarget {
  calendarId: string
  pageToken?: string
}

export type SearchBatchResult =
  { calendarId: string; page: SearchPage } | { calendarId: string; error: string }

/** How an event repeats; the day it starts on belongs to the event. */
export interface RepeatSpec {
  frequency: 'DAILY' | 'WEEKLY' | 'MONTHLY' | 'YEARLY'
  interval: number
  /** 0 is Sunday. */
  weekdays?: number[]
  monthly?: 'date' | 'weekday' | 'lastWeekday'
  until?: string
  count?: number
}

export interface EventInput {
  title: string
  description: string
  location: string
  allDay: boolean
  start: string
  end: string
  timeZone?: string
  /** Absent leaves the guests as they are. */
  guests?: string[]
  /** Null stops repeating; absent leaves the rule as it is. */
  repeat?: RepeatSpec | null
}

export interface AttendanceReply {
  status: 'accepted' | 'tentative' | 'declined'
  /** Both are given to answer the invitation for the whole series. */
  masterId?: string
  masterEtag?: string
}

export interface SeriesInfo {
  master: CalendarEntry
  /** Null when a `RepeatSpec` can't express the stored rule. */
  repeat: RepeatSpec | null
}

export interface SeriesChange {
  scope: 'all' | 'following'
  /** Chosen once for this change and used again only to retry it. */
  requestId: string
  masterId: string
  masterEtag: string
  /** Null deletes. */
  input: EventInput | null
}

export interface PlanRuleInput {
  workspaceId: string
  /** 0 is Sunday. */
  weekdays: number[]
  startTime: string
  endTime: string
}

/** A weekly block of time planned for one vesk. */
export interface PlanRule {
  id: string
  workspaceId: string | null
  title: string
  weekdays: number[]
  startTime: string
  endTime: string
}

/** One block in the plan calendar: a rule's occurrence, or a task with a time. */
export interface PlanBlock {
  eventId: string
  workspaceId: string | null
  itemId: string | null
  title: string
  start: string
  end: string
}
