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
  /** Without an id: a new account. */
  connectAccount(id?: string): Promise<ScheduleAccount>
  removeAccount(id: string): Promise<void>
  calendars(id?: string): Promise<CalendarSource[]>
  events(calendarId: string, start: string, end: string, query?: string): Promise<CalendarEntry[]>
  search(calendarId: string, input: ScheduleSearchInput): Promise<SearchPage>
  /** Reports each calendar's result as soon as it arrives. */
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

/** The operations on calendars and events, without those on accounts. */
export type ScheduleCalls = Omit<ScheduleApi, 'accounts' | 'connectAccount' | 'removeAccount'>

/** The schedule on one side, the device's or the server's. The signal cancels a consent. */
export interface ScheduleRoute extends Omit<ScheduleApi, 'connectAccount'> {
  connectAccount(id?: string, signal?: AbortSignal): Promise<ScheduleAccount>
}

export interface ScheduleServer {
  /** Runs exactly one of the two calls, on the side that does the account's calendar work. */
  run<Result>(local: () => Promise<Result>, server: () => Promise<Result>): Promise<Result>
  api: ScheduleRoute
}

/** Sends every operation to the device's own clients, or, in a profile with a calendar server, through its `run`. */
export function scheduleApi(local: ScheduleRoute, server?: ScheduleServer): ScheduleRoute {
  const route = <Result>(call: (side: ScheduleRoute) => Promise<Result>) =>
    server
      ? server.run(
          () => call(local),
          () => call(server.api),
        )
      : call(local)
  return {
    accounts: () => route(side => side.accounts()),
    connectAccount: (...args) => route(side => side.connectAccount(...args)),
    removeAccount: (...args) => route(side => side.removeAccount(...args)),
    ...forwardedCalls(route),
  }
}

/** The operations of `ScheduleCalls` as plain functions, each of which passes its call to `through`. */
export const forwardedCalls = (
  through: <Result>(call: (target: ScheduleCalls) => Promise<Result>) => Promise<Result>,
): ScheduleCalls => ({
  calendars: (...args) => through(target => target.calendars(...args)),
  events: (...args) => through(target => target.events(...args)),
  search: (...args) => through(target => target.search(...args)),
  searchBatch: (...args) => through(target => target.searchBatch(...args)),
  series: (...args) => through(target => target.series(...args)),
  respond: (...args) => through(target => target.respond(...args)),
  changeSeries: (...args) => through(target => target.changeSeries(...args)),
  finishSeries: (...args) => through(target => target.finishSeries(...args)),
  create: (...args) => through(target => target.create(...args)),
  update: (...args) => through(target => target.update(...args)),
  remove: (...args) => through(target => target.remove(...args)),
})
