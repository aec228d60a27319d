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

const NOT_CONNECTED = 'Google Calendar가 연결되지 않았습니다'

const noCredentials = async () => {
  throw new Error('.env에 GOOGLE_CLIENT_ID / GOOGLE_CLIENT_SECRET을 넣고 앱을 재시작하세요')
}

/** The connection of a build that has no Google client. */
export const calendarWithoutCredentials: CalendarConnection = {
  status: async () => ({ state: 'no-credentials' }),
  connect: noCredentials,
  connectEvents: noCredentials,
  cancelConnect: async () => {},
  probe: async () => [{ step: '연결 확인', ok: false, detail: NOT_CONNECTED }],
  dedupe: async () => {
    throw new Error(NOT_CONNECTED)
  },
}
