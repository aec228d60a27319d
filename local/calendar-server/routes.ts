import { RECONNECT_NEEDED } from '#main/calendar/google/auth.ts'
import { HttpError } from '#main/calendar/google/http.ts'
import { NOT_CONNECTED } from '#main/calendar/ledger/calendar-client.ts'
import { toRuleSpec } from '#main/calendar/plan/plan-service.ts'
import type { CalendarMapping } from '#main/calendar/server/remote-calendar.ts'
import { errorMessage } from '#shared/error-message.ts'
import { refusalText } from '#shared/language/refusal.ts'
import type {
  AttendanceReply,
  EventInput,
  PlanRuleInput,
  ScheduleSearchInput,
  SearchBatchTarget,
  SeriesChange,
} from '#shared/records/calendar.ts'
import { fieldsOf, isText, isUuid } from '#shared/records/reading.ts'
import { type Answer, type Call, fields, Refused } from '../cloud/http.ts'
import { LineStream } from '../cloud/line-stream.ts'
import { isZone } from '../google/zones.ts'
import type { AccountCalendar, Handover } from './account-calendar.ts'
import { TABLE_OF_KIND } from './schema.ts'

/** The parameters of a call. The app's clients check those passed to them, as they do for a window. */
interface Values extends PlanRuleInput, Partial<Record<'accountId' | 'pageToken', string>> {
  calendarId: string
  id: string
  etag: string
  requestId: string
  start: string
  end: string
  query: string
  input: EventInput & ScheduleSearchInput
  reply: AttendanceReply
  change: SeriesChange
  targets: SearchBatchTarget[]
  [other: string]: unknown
}

type Route = (calendar: AccountCalendar, values: Values) => unknown

/** The routes for the move, which can be called before it. */
const MOVE: Record<string, Route> = {
  'GET /status': (calendar, { timeZone }) => {
    if (timeZone !== undefined && !isZone(timeZone)) throw invalid('timeZone')
    if (timeZone) calendar.followZone(timeZone)
    return calendar.status()
  },
  'POST /connect': async (calendar, { timeZone, eventsAccess, migration }) => {
    if (!isZone(timeZone)) throw invalid('timeZone')
    const handover = migration ? readHandover(fieldsOf(migration)) : undefined
    return { url: await calendar.connect(timeZone, eventsAccess === true, handover) }
  },
  'DELETE /connect': (calendar, { state }) => calendar.cancelConnect(state),
  'POST /prepare-activation': async (calendar, { events, calendars, legacyAccessToken }) => {
    await calendar.prepareActivation(
      readMappings(events),
      readHandover({ ...fieldsOf(calendars), legacyAccessToken }),
    )
    return calendar.status()
  },
  'POST /activate': calendar => {
    calendar.activate()
    return calendar.status()
  },
}

const WORK: Record<string, Route> = {
  'GET /schedule/accounts': ({ accounts }) => accounts.accounts(),
  'POST /schedule/accounts/connect': (calendar, { id }) => calendar.connectAccount(id),
  'DELETE /schedule/accounts': ({ accounts }, { id }) => accounts.remove(id),
  'GET /schedule/calendars': ({ schedule }, { accountId }) => schedule.calendars(accountId),
  'GET /schedule/events': ({ schedule }, { calendarId, start, end, query }) =>
    schedule.events(calendarId, start, end, query),
  'POST /schedule/events': ({ schedule }, { calendarId, requestId, input }) =>
    schedule.create(calendarId, requestId, input),
  'PATCH /schedule/events': ({ schedule }, { calendarId, id, etag, input }) =>
    schedule.update(calendarId, id, etag, input),
  'DELETE /schedule/events': ({ schedule }, { calendarId, id, etag }) =>
    schedule.remove(calendarId, id, etag),
  'GET /schedule/search': ({ schedule }, { calendarId, query, start, end, pageToken }) =>
    schedule.search(calendarId, { query, start, end, pageToken }),
  'PATCH /schedule/response': ({ schedule }, { calendarId, id, etag, reply }) =>
    schedule.respond(calendarId, id, etag, reply),
  'GET /schedule/series': ({ schedule }, { calendarId, id }) => schedule.series(calendarId, id),
  'PATCH /schedule/series': ({ schedule }, { calendarId, id, etag, change }) =>
    schedule.changeSeries(calendarId, id, etag, change),
  'POST /schedule/series': ({ schedule }, { calendarId, id, etag }) =>
    schedule.finishSeries(calendarId, id, etag),
  'GET /rules': ({ plan }) => plan.listRules(),
  'POST /rules': (calendar, values) => {
    if (!isUuid(values.requestId)) throw invalid('requestId')
    return calendar.createRule(values.requestId, readRule(values))
  },
  'PATCH /rules/:id': ({ plan }, values) => plan.updateRule(values.id, readRule(values)),
  'DELETE /rules/:id': ({ plan }, { id }) => plan.deleteRule(id),
  'GET /blocks': ({ plan }, { start, end }) => plan.listBlocks(start, end),
}

/** Errors after which the user has to connect Google again. */
const NEEDS_CONSENT = [
  RECONNECT_NEEDED,
  NOT_CONNECTED,
  refusalText('connectGoogleEventsFirst'),
  refusalText('reconnectThisGoogleAccount'),
]

/** Answers a call under /calendar/. Every successful answer is JSON. */
export async function answer(calendar: AccountCalendar, call: Call): Promise<Answer | 'streaming'> {
  try {
    const { name, values } = readCall(call)
    if (!MOVE[name] && !calendar.isEnabled)
      throw new Refused(409, { error: 'The calendar has not moved here' })
    if (name === 'POST /schedule/search-batch') return await streamSearches(calendar, values, call)
    const route = MOVE[name] ?? WORK[name]
    if (!route) throw new Refused(404, { error: 'Not found' })
    const result = await route(calendar, values)
    const body = JSON.stringify(result === undefined ? {} : result)
    return { status: 200, body, headers: { 'content-type': 'application/json; charset=utf-8' } }
  } catch (error) {
    throw error instanceof Refused ? error : new Refused(statusOf(error), { error: errorMessage(error) })
  }
}

/** Google's own statuses aren't passed on: in this server's answers, 401 and 410 are about the Orvanel account. */
function statusOf(error: unknown): number {
  if (!(error instanceof HttpError)) return NEEDS_CONSENT.includes(errorMessage(error)) ? 403 : 422
  if (error.status === 401) return 403
  return error.status === 412 ? 412 : 502
}

async function streamSearches({ schedule }: AccountCalendar, { targets, input }: Values, { response }: Call) {
  const left = new AbortController()
  response.on('close', () => left.abort())
  // The stream begins with the first result, so that a refused batch still gets an error status.
  let stream: LineStream | undefined
  const lines = () => {
    stream ??= new LineStream(response)
    return stream
  }
  try {
    await schedule.searchBatch(targets, input, result => void lines().write(result), left.signal)
    lines().end({ done: true })
  } catch (error) {
    if (!stream) throw error
    stream.cut()
  }
  return 'streaming' as const
}

function readCall(call: Call): { name: string; values: Values } {
  const values = (call.method === 'GET' ? Object.fromEntries(call.query) : fields(call)) as Values
  const path = call.path.slice('/calendar'.length)
  const ruleId = /^\/rules\/([^/]+)$/.exec(path)?.[1]
  if (!ruleId) return { name: `${call.method} ${path}`, values }
  return { name: `${call.method} /rules/:id`, values: { ...values, id: decodeURIComponent(ruleId) } }
}

/** The vesk isn't checked, since its row may not have been uploaded yet. */
function readRule(values: Values) {
  const { title, workspaceId } = values
  if (!isText(title) || !isText(workspaceId)) throw invalid('rule')
  return toRuleSpec({ id: workspaceId, name: title }, values)
}

function readHandover({ legacyAccessToken, ledgerId, planId }: Record<string, unknown>): Handover {
  if (!isText(legacyAccessToken)) throw invalid('legacyAccessToken')
  return {
    legacyAccessToken,
    ledgerId: isText(ledgerId) ? ledgerId : null,
    planId: isText(planId) ? planId : null,
  }
}

function readMappings(events: unknown): CalendarMapping[] {
  const isMapping = (value: unknown) => {
    const { kind, id, eventId } = fieldsOf(value)
    return isText(kind) && Object.hasOwn(TABLE_OF_KIND, kind) && isText(id) && isText(eventId)
  }
  if (!Array.isArray(events) || !events.every(isMapping)) throw invalid('events')
  return events
}

const invalid = (name: string) => new Refused(400, { error: `Invalid ${name}` })
