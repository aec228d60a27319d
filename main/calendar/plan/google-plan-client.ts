import { inputInstant, zoneParts } from '#shared/dates/wall-clock.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { PlanBlock, PlanRule } from '#shared/records/calendar.ts'
import { DAY_MS, dayStart } from '#shared/schedule/days.ts'
import { basicTime } from '#shared/schedule/recurrence.ts'
import type { Fetch } from '../google/addresses.ts'
import { AppCalendar, isLive, PLAN_CALENDAR } from '../google/app-calendar.ts'
import { GoogleHttp, type RequestOptions, type TokenSource } from '../google/http.ts'
import { eventPath, pathFor } from '../google/paths.ts'
import type { EventPatch, EventsQuery, GoogleEvent, KeyValueStore } from '../google/types.ts'
import { trimmed, untilOf } from '../schedule/trimmed.ts'
import { itemBody, itemSpan, localStamp } from './item-event.ts'
import type { PlanClient, PlanRuleSpec } from './plan-client.ts'
import { type ProjectionSpec, timeboxKey } from './projection-spec.ts'
import { firstDate, isRRule, parseWeeklyRRule, toWeeklyRRule } from './weekly-rule.ts'

export interface GooglePlanClientDeps {
  auth: TokenSource
  kv: KeyValueStore
  fetch: Fetch
  /** The zone in which rules and the times of tasks are written and read. It may change while the app runs. */
  timeZone(): string
}

/** The plan calendar in Google: one series for each weekly rule, one event for each dated task and timebox. */
export class GooglePlanClient implements PlanClient {
  private readonly http: GoogleHttp
  private readonly calendar: AppCalendar
  private readonly timeZone: () => string

  constructor({ auth, kv, fetch, timeZone }: GooglePlanClientDeps) {
    this.http = new GoogleHttp(auth, fetch)
    this.timeZone = timeZone
    this.calendar = new AppCalendar({
      ...PLAN_CALENDAR,
      http: this.http,
      kv,
      timeZone,
      vanished: refusalText('thePlanCalendarWasNotFoundItWillBe'),
    })
  }

  ensureCalendar(): Promise<string> {
    return this.calendar.ensure()
  }

  async createRule(spec: PlanRuleSpec): Promise<string> {
    return this.calendar.createEvent(await this.ensureCalendar(), this.ruleBody(spec, new Date()))
  }

  /**
   * A series whose events all stay at their times is changed in place, and keeps its id and the occurrences that were
   * changed or deleted alone. Any other change begins today: the series ends with its past events, and the rule
   * continues in a new one. That is created first, so that a failure in between never loses the rule.
   */
  async updateRule(ruleId: string, spec: PlanRuleSpec): Promise<string> {
    const calendarId = await this.ensureCalendar()
    const path = eventPath(calendarId, ruleId)
    const event = await this.calendar.guard(() => this.http.request<GoogleEvent>('GET', path))
    const start = event.start?.dateTime
    if (!isLive(event) || !start || hasEnded(event)) throw refusal('couldNotFindThePlan')
    const weekdays = parseWeeklyRRule(event.recurrence)
    if (!weekdays) throw refusal('editThisRecurrenceOnTheCalendarScreen')

    // The app's own rules begin within a week. A later start was chosen in Google Calendar.
    const isLater = Date.parse(start) > Date.now() + 7 * DAY_MS
    const body = this.ruleBody(spec, isLater ? start : new Date())
    const recurrence = [...body.recurrence!, ...event.recurrence!.filter(line => !isRRule(line))]
    let change: EventPatch = { ...body, recurrence }
    let id = ruleId
    const end = this.endBeforeToday(event)
    const timeZone = this.timeZone()
    const staysInTime =
      timeOf(start, timeZone) === spec.startTime && weekdays.every(day => spec.weekdays.includes(day))
    // Before a series has begun, an added weekday may be earlier than its first.
    if (staysInTime && (end || spec.weekdays.length === weekdays.length)) {
      // Its start is left as it is, in its own zone: there, it may be on another weekday.
      const { date, time } = itemSpan({ ...spec, date: dateInZone(start, timeZone) }).end
      const dateTime = inputInstant(`${date}T${time}`, timeZone, true)
      change = { ...change, start: undefined, end: { ...event.end, dateTime } }
    } else if (end) {
      const { description, location, colorId, reminders, attendees, transparency, visibility } = event
      const kept = { description, location, colorId, reminders, attendees, transparency, visibility }
      // Until the former series has ended, saving again finds the new one under the same key.
      id = await this.calendar.createOnce(calendarId, `${ruleId} ${event.etag}`, { ...kept, ...body })
      change = end
    }
    const outcome = await this.calendar.changeEvent('PATCH', calendarId, ruleId, change)
    if (outcome !== 'changed') throw refusal('couldNotFindThePlan')
    return id
  }

  /** Ends the series before today, so that its past events stay. One without any is deleted. */
  async deleteRule(ruleId: string): Promise<void> {
    const calendarId = await this.ensureCalendar()
    const path = eventPath(calendarId, ruleId)
    const event = await this.calendar.guard(() => this.http.request<GoogleEvent>('GET', path))
    if (!isLive(event)) return
    const end = this.endBeforeToday(event)
    await this.calendar.changeEvent(end ? 'PATCH' : 'DELETE', calendarId, ruleId, end)
  }

  async listRules(): Promise<PlanRule[]> {
    // Rules have no end, so future events suffice to find them all. After three years there are thousands of
    // past ones.
    const timeMin = new Date().toISOString()
    const events = await this.listTimedEvents({ timeMin, maxResults: 250 } satisfies EventsQuery)
    const timeZone = this.timeZone()
    return events.flatMap(({ event, start, end }) => {
      const weekdays = parseWeeklyRRule(event.recurrence)
      if (!weekdays) return []
      return {
        id: event.id!,
        workspaceId: event.extendedProperties?.private?.orvanelWorkspaceId ?? null,
        title: event.summary ?? '',
        weekdays,
        startTime: timeOf(start, timeZone),
        endTime: timeOf(end, timeZone),
      }
    })
  }

  async listBlocks(timeMin: string, timeMax: string): Promise<PlanBlock[]> {
    const events = await this.listTimedEvents({
      timeMin,
      timeMax,
      singleEvents: true,
      orderBy: 'startTime',
      maxResults: 100,
    } satisfies EventsQuery)
    return events.map(({ event, start, end }) => {
      const properties = event.extendedProperties?.private ?? {}
      return {
        eventId: event.id!,
        workspaceId: properties.orvanelWorkspaceId ?? null,
        itemId: properties.orvanelTaskId ?? properties.orvanelItemId ?? null,
        title: event.summary ?? '',
        start,
        end,
      }
    })
  }

  async createItemEvent(spec: ProjectionSpec): Promise<string> {
    const key = 'timeboxId' in spec ? timeboxKey(spec.timeboxId) : spec.itemId
    const timeZone = this.timeZone()
    const body = (patch: boolean) => itemBody(spec, timeZone, patch)
    return this.calendar.createOnce(await this.ensureCalendar(), key, body(false), body(true))
  }

  async updateItemEvent(eventId: string, spec: ProjectionSpec): Promise<boolean> {
    const body = itemBody(spec, this.timeZone(), true)
    return (
      (await this.calendar.changeEvent('PATCH', await this.ensureCalendar(), eventId, body)) === 'changed'
    )
  }

  async deleteItemEvent(eventId: string): Promise<void> {
    await this.calendar.changeEvent('DELETE', await this.ensureCalendar(), eventId)
  }

  async findItemEvent(key: string): Promise<string | null> {
    return this.calendar.findEvent(await this.ensureCalendar(), 'orvanelItemId', key)
  }

  /** The live events of all pages, without all-day ones. */
  private async listTimedEvents(query: RequestOptions['query']) {
    const path = pathFor(await this.ensureCalendar())
    const events = await this.calendar.guard(() => this.http.list<GoogleEvent>(path, { query }))
    return events.filter(isLive).flatMap(event => {
      const [start, end] = [event.start?.dateTime, event.end?.dateTime]
      return start && end ? { event, start, end } : []
    })
  }

  /** The change that ends a series before today; undefined if it has no past events. */
  private endBeforeToday(event: GoogleEvent): EventPatch | undefined {
    const timeZone = this.timeZone()
    const today = dayStart(dateInZone(new Date(), timeZone), timeZone)
    const hasPast = event.recurrence && Date.parse(event.start?.dateTime ?? '') < Date.parse(today)
    return hasPast ? { recurrence: trimmed(event, today) } : undefined
  }

  /** The series begins on the first of its weekdays on or after the day of `from`. */
  private ruleBody(spec: PlanRuleSpec, from: string | Date): GoogleEvent {
    const timeZone = this.timeZone()
    const { start, end } = itemSpan({ ...spec, date: firstDate(dateInZone(from, timeZone), spec.weekdays) })
    return {
      summary: spec.title,
      start: { dateTime: localStamp(start), timeZone },
      end: { dateTime: localStamp(end), timeZone },
      recurrence: [toWeeklyRRule(spec.weekdays)],
      extendedProperties: { private: { orvanelWorkspaceId: spec.workspaceId } },
    }
  }
}

const hasEnded = ({ recurrence }: GoogleEvent): boolean =>
  (recurrence ?? []).some(line => isRRule(line) && (untilOf(line) ?? '9') < basicTime(new Date()))

export function dateInZone(instant: string | Date, timeZone: string): string {
  const { year, month, day } = zoneParts(instant, timeZone)
  return `${year}-${month}-${day}`
}

export function timeOf(dateTime: string, timeZone: string): string {
  const { hour, minute } = zoneParts(dateTime, timeZone)
  return `${hour}:${minute}`
}
