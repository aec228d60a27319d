import { type Answer, type Call, fields, json } from '../cloud/http.ts'
import { type Calendar, type Calendars, hasRole, listEntry, ROLES, type Role } from './calendars.ts'
import { deleted, emptyRange, invalid, notFound, refused } from './errors.ts'
import {
  checkedEvent,
  checkRightToChange,
  type EventPatch,
  type GoogleEvent,
  merged,
  shown,
  withOwnReplyOnly,
  writableFields,
} from './event-fields.ts'
import { type EventFilter, type Events, isLive } from './events.ts'
import { type Bearer, requireScope } from './oauth.ts'
import { arbitraryKey, PageRequest, type Paging } from './pages.ts'
import { instantIn, readBound } from './times.ts'

export const CALENDAR_API = '/calendar/v3'

const PAGE = ['maxResults', 'pageToken']
const FILTERS = ['timeMin', 'timeMax', 'privateExtendedProperty', 'q', 'singleEvents', 'orderBy']

/** The requests that the app makes, each with its allowed parameters. */
const PARAMETERS = {
  'GET calendarList': [...PAGE, 'minAccessRole', 'showHidden'],
  'POST calendars': [],
  'DELETE calendar': [],
  'GET events': [...PAGE, ...FILTERS],
  'POST events': ['sendUpdates', 'conferenceDataVersion', 'supportsAttachments'],
  'GET event': [],
  'PATCH event': ['sendUpdates'],
  'DELETE event': ['sendUpdates'],
  // `fields` only shortens Google's answer, so it is ignored.
  'GET instances': [...PAGE, 'timeMax', 'showDeleted', 'fields'],
} satisfies Record<string, string[]>

const RESOURCES = {
  calendarList: /^\/users\/me\/calendarList$/,
  calendars: /^\/calendars$/,
  calendar: /^\/calendars\/([^/]+)\/?$/,
  events: /^\/calendars\/([^/]+)\/events$/,
  event: /^\/calendars\/([^/]+)\/events\/([^/]+)$/,
  instances: /^\/calendars\/([^/]+)\/events\/([^/]+)\/instances$/,
}

/** Behaviour that Google doesn't guarantee, and a test can choose. */
export interface Behaviour {
  pages: Paging
  patchOfDeleted: 200 | 403 | 404 | 410
  trimsTexts: boolean
}

/** The part of Google Calendar API v3 that the app uses. */
export class CalendarApi {
  readonly behaviour: Behaviour = { pages: {}, patchOfDeleted: 200, trimsTexts: false }
  readonly #calendars: Calendars
  readonly #events: Events

  constructor(calendars: Calendars, events: Events) {
    this.#calendars = calendars
    this.#events = events
  }

  handle(call: Call, bearer: Bearer): Answer {
    const { route, calendarId, eventId } = routeOf(call)
    switch (route) {
      case 'GET calendarList':
        return ok(this.#listCalendars(call, bearer))
      case 'POST calendars':
        return ok(this.#addCalendar(call, bearer))
      case 'DELETE calendar':
        this.#deleteCalendar(calendarId, bearer)
        return { status: 204 }
    }
    const calendar = this.#reach(calendarId, bearer, call.method !== 'GET')
    switch (route) {
      case 'GET events':
        return ok(this.#listEvents(calendar, call.query))
      case 'GET instances':
        return ok(this.#listEvents(calendar, call.query, this.#events.get(calendar, eventId).id!))
      case 'GET event':
        return ok(shown(this.#events.get(calendar, eventId), calendar))
      case 'POST events': {
        const sent = this.#eventIn(call)
        const event = this.#events.insert(calendar, { ...writableFields(sent, call.query), id: sent.id })
        return ok(shown(event, calendar))
      }
      case 'PATCH event':
        return ok(this.#patch(calendar, this.#events.get(calendar, eventId), call))
      case 'DELETE event':
        this.#delete(calendar, this.#events.get(calendar, eventId), call)
        return { status: 204 }
    }
  }

  #listCalendars({ query }: Call, bearer: Bearer) {
    requireScope(bearer, 'calendar.calendarlist.readonly')
    const role = (query.get('minAccessRole') ?? ROLES[0]) as Role
    if (!ROLES.includes(role)) throw invalid('Invalid value for: minAccessRole')
    const showsHidden = query.get('showHidden') === 'true'
    const entries = this.#calendars
      .list(bearer.email)
      .filter(calendar => hasRole(calendar, role) && (showsHidden || !calendar.hidden))
    const request = new PageRequest(query, this.behaviour.pages, { usual: 100, most: 250 })
    const page = request.answer(entries.map(listEntry), entry => arbitraryKey(entry.id!))
    return { kind: 'calendar#calendarList', ...page }
  }

  #addCalendar(call: Call, bearer: Bearer) {
    requireScope(bearer, 'calendar.app.created')
    const sent = fields(call) as { summary: string; timeZone?: string }
    const { id, summary, timeZone } = this.#calendars.add(bearer.email, {
      summary: sent.summary,
      timeZone: sent.timeZone,
      madeByClient: true,
    })
    return { kind: 'calendar#calendar', id, summary, timeZone }
  }

  #deleteCalendar(id: string, bearer: Bearer) {
    requireScope(bearer, 'calendar.app.created')
    const calendar = this.#calendars.get(bearer.email, id)
    if (!calendar.madeByClient) throw notFound()
    if (!hasRole(calendar, 'owner')) throw needsRole('owner')
    this.#calendars.delete(calendar.id)
  }

  /** The calendar, if the token and the account's role give access to its events. */
  #reach(id: string, bearer: Bearer, writes: boolean): Calendar {
    const scope = requireScope(bearer, 'calendar.events', 'calendar.app.created')
    const calendar = this.#calendars.get(bearer.email, id)
    if (calendar.unreadable || (scope === 'calendar.app.created' && !calendar.madeByClient)) throw notFound()
    if (writes && !hasRole(calendar, 'writerWithoutPrivateAccess')) throw needsRole('writer')
    return calendar
  }

  #listEvents(calendar: Calendar, query: URLSearchParams, masterId?: string) {
    const filter = { ...filterOf(query), masterId }
    const request = new PageRequest(query, this.behaviour.pages, { usual: 250, most: 2500 })
    const expands = query.get('singleEvents') === 'true' || masterId !== undefined
    const orderBy = query.get('orderBy')
    if (orderBy !== null && (orderBy !== 'startTime' || !expands)) {
      throw refused(400, 'badRequest', 'The requested ordering is not available for the particular query.')
    }

    let page: { items: GoogleEvent[] }
    if (expands && (orderBy || !query.has('timeMax'))) {
      // The order by start allows expanding an endless series page by page.
      const [reached] = request.after.split(' ')
      const from = reached ? Math.max(filter.from, Date.parse(reached) - 1) : filter.from
      const events = this.#events.expanded(calendar, { ...filter, from }, request.size + 2)
      const startOf = (event: GoogleEvent) =>
        new Date(instantIn(event.start!, calendar.timeZone)).toISOString()
      page = request.answer(events, event => `${startOf(event)} ${event.id}`)
    } else {
      const events = expands
        ? this.#events.expanded(calendar, filter)
        : this.#events.unexpanded(calendar, filter)
      page = request.answer(events, event => arbitraryKey(event.id!))
    }
    const { summary, timeZone, accessRole } = calendar
    const items = page.items.map(event => shown(event, calendar))
    return { kind: 'calendar#events', summary, timeZone, accessRole, ...page, items }
  }

  #patch(calendar: Calendar, before: GoogleEvent, call: Call): GoogleEvent {
    if (!isLive(before)) {
      const status = this.behaviour.patchOfDeleted
      if (status === 403) throw refused(403, 'forbidden', 'Forbidden')
      if (status !== 200) throw status === 404 ? notFound() : deleted()
    }
    checkEtag(before, call)
    const sent = this.#eventIn(call)
    const patch = writableFields(sent, call.query)
    const repliesOnly = sent.attendeesOmitted === true && Array.isArray(sent.attendees)
    if (repliesOnly) {
      const reply = sent.attendees?.find(attendee => attendee?.email?.toLowerCase() === calendar.id)
      patch.attendees = before.attendees?.map(attendee =>
        attendee.self ? { ...attendee, ...reply } : attendee,
      )
    }
    const after = checkedEvent(merged(before, patch), calendar)
    checkRightToChange(before, after)
    const saved = this.#events.save(calendar, after)
    return shown(repliesOnly ? withOwnReplyOnly(saved) : saved, calendar)
  }

  #eventIn(call: Call): EventPatch {
    if (json(call) === undefined) throw refused(400, 'parseError', 'Parse Error')
    const sent: EventPatch = fields(call)
    if (!this.behaviour.trimsTexts) return sent
    const { summary, description, location } = sent
    return {
      ...sent,
      summary: summary?.trim(),
      description: description?.trim(),
      location: location?.trim(),
    }
  }

  #delete(calendar: Calendar, event: GoogleEvent, call: Call) {
    if (!isLive(event)) throw deleted()
    checkEtag(event, call)
    this.#events.delete(calendar, event)
  }
}

function routeOf({ method, path, query }: Call) {
  for (const [resource, pattern] of Object.entries(RESOURCES)) {
    const match = pattern.exec(path.slice(CALENDAR_API.length))
    const route = `${method} ${resource}` as keyof typeof PARAMETERS
    const allowed: string[] | undefined = PARAMETERS[route]
    if (!match || !allowed) continue

    const unknown = [...query.keys()].find(name => !allowed.includes(name))
    if (unknown) throw refused(400, 'invalidParameter', `Unknown query parameter: ${unknown}`)
    if (!['all', 'externalOnly', 'none'].includes(query.get('sendUpdates') ?? 'none')) {
      throw invalid('Invalid value for: sendUpdates')
    }
    return { route, calendarId: decoded(match[1] ?? ''), eventId: decoded(match[2] ?? '') }
  }
  throw notFound()
}

/** Text that isn't validly percent-encoded stays unchanged, and then matches nothing. */
export function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

function filterOf(query: URLSearchParams): EventFilter {
  const bound = (name: string, open: number) => (query.has(name) ? readBound(query.get(name)!) : open)
  const from = bound('timeMin', Number.NEGATIVE_INFINITY)
  const to = bound('timeMax', Number.POSITIVE_INFINITY)
  if (to <= from) throw emptyRange()
  const properties = query.getAll('privateExtendedProperty').map((pair): [string, string] => {
    const [, name, value = ''] = /^([^=]+)=(.*)$/s.exec(pair) ?? []
    if (!name) throw invalid('A key or value missing in the extended properties match.')
    return [name, value]
  })
  const withDeleted = query.get('showDeleted') === 'true'
  return { from, to, properties, words: query.get('q')?.match(/\S+/g) ?? [], withDeleted }
}

function checkEtag(event: GoogleEvent, { headers }: Call) {
  const expected = headers['if-match'] ?? '*'
  if (expected !== '*' && expected !== event.etag)
    throw refused(412, 'conditionNotMet', 'Precondition Failed')
}

const needsRole = (role: Role) =>
  refused(403, 'requiredAccessLevel', `You need to have ${role} access to this calendar.`)

const ok = (body: unknown): Answer => ({ status: 200, body })
