import type { CalendarStatus } from '#shared/records/calendar.ts'

export interface ProbeStep {
  step: string
  ok: boolean
  detail?: string
}

export interface DedupeReport {
  summary: string
  kept: string | null
  deleted: string[]
  skipped: string[]
}

/** The profile's own connection to Google Calendar. */
export interface CalendarConnection {
  status(): Promise<CalendarStatus>
  connect(): Promise<CalendarStatus>
  /** The same, with access to the user's own events. */
  connectEvents(): Promise<CalendarStatus>
  cancelConnect(): Promise<void>
  probe(): Promise<ProbeStep[]>
  dedupe(): Promise<DedupeReport[]>
}
