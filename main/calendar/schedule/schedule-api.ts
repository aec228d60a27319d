import type {
  AttendanceReply,
  CalendarEntry,
  CalendarSource,
  EventInput,
  ScheduleAccount,
  ScheduleSearchInput,
  SearchBatchResult,
  SearchBatchTarget,
  SearchPage,
  SeriesChange,
  SeriesInfo,
} from '#shared/records/calendar.ts'

/** The user's calendars across all connected Google accounts. `calendarId` is always a calendar's reference. */
export interface ScheduleApi {
  accounts(): Promise<ScheduleAccount[]>
  /** Without an id: a further account. */
  connectAccount(id?: string): Promise<ScheduleAccount>
  removeAccount(id: string): Promise<void>
  calendars(id?: string): Promise<CalendarSource[]>
  events(calendarId: string, start: string, end: string, query?: string): Promise<CalendarEntry[]>
  search(calendarId: string, input: ScheduleSearchInput): Promise<SearchPage>
  /** Hands over each calendar's result as soon as it has come. */
  searchBatch(
    targets: SearchBatchTarget[],
    input: ScheduleSearchInput,
    receive: (result: SearchBatchResult) => void,
    signal: AbortSignal,
  ): Promise<void>
  series(calendarId: string, id: string): Promise<SeriesInfo>
  respond(calendarId: string, id: string, etag: string, reply: AttendanceReply): Promise<CalendarEntry>
  changeSeries(
    calendarId: string,
    id: string,
    etag: string,
    change: SeriesChange,
  ): Promise<CalendarEntry | null>
  finishSeries(calendarId: string, id: string, etag: string): Promise<CalendarEntry>
  /** `requestId`: chosen once for the new event, so that a retry can't make a second one. */
  create(calendarId: string, requestId: string, input: EventInput): Promise<CalendarEntry>
  update(calendarId: string, id: string, etag: string, input: EventInput): Promise<CalendarEntry>
  remove(calendarId: string, id: string, etag: string): Promise<void>
}

const refuse = async () => {
  throw new Error('Google 일정 접근을 먼저 연결하세요')
}

/** The schedule of a profile that holds no Google account. */
export const unconnectedSchedule: ScheduleApi = {
  accounts: async () => [
    { id: 'primary', email: null, primary: true, connected: false, eventsAccess: false },
  ],
  connectAccount: async () => {
    throw new Error('Google OAuth 설정을 확인하세요')
  },
  removeAccount: refuse,
  calendars: refuse,
  events: refuse,
  search: refuse,
  searchBatch: refuse,
  series: refuse,
  respond: refuse,
  changeSeries: refuse,
  finishSeries: refuse,
  create: refuse,
  update: refuse,
  remove: refuse,
}
