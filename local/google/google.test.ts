import { createHash } from 'node:crypto'
import { readdirSync, statSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { auth, calendar, type calendar_v3 } from '@googleapis/calendar'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { tempFolder } from '#tests/support/temp-folder.ts'
import type { GoogleEvent } from './event-fields.ts'
import { type Google, startGoogle } from './google.ts'
import { fullScope, type Scope } from './scopes.ts'
import { seedGoogle } from './seed.ts'

const ME = 'haneul@example.com'
const calendarId = ME
const REDIRECT = 'http://127.0.0.1:1/callback'
const VERIFIER = 'v'.repeat(43)

let google: Google
let api: calendar_v3.Calendar

beforeEach(async () => {
  google = await startGoogle()
  api = clientWith(google.grant(ME))
})
afterEach(() => google.stop())

function oauthClient(clientSecret = google.client.clientSecret) {
  const endpoints = {
    oauth2AuthBaseUrl: `${google.origin}/o/oauth2/v2/auth`,
    oauth2TokenUrl: `${google.origin}/token`,
  }
  return new auth.OAuth2({ ...google.client, clientSecret, redirectUri: REDIRECT, endpoints })
}

function clientWith(tokens: { access_token?: string | null; refresh_token?: string | null }) {
  const oauth = oauthClient()
  oauth.setCredentials(tokens)
  return calendar({ version: 'v3', auth: oauth, rootUrl: google.origin, retry: false })
}

const consentAddress = (scopes: Scope[]) =>
  oauthClient().generateAuthUrl({
    scope: scopes.map(scope => (scope === 'email' ? scope : fullScope(scope))),
    access_type: 'offline',
    state: 'abc',
    code_challenge: createHash('sha256').update(VERIFIER).digest('base64url'),
    code_challenge_method: 'S256' as never,
  })

async function submit(scopes: Scope[], form: string, headers = {}) {
  const init = { method: 'POST', body: new URLSearchParams(form), redirect: 'manual', headers } as const
  const answer = await fetch(consentAddress(scopes), init)
  return { status: answer.status, back: URL.parse(answer.headers.get('location') ?? '')?.searchParams }
}

/** "409 duplicate" for the Calendar API, "400 invalid_grant" for the token endpoint. */
const refusalOf = (request: Promise<unknown>) =>
  request.then(
    () => 'not refused',
    ({ response: { status, data } }) => `${status} ${data.error.errors?.[0].reason ?? data.error}`,
  )

const timed = (start: string, end = start, timeZone = 'Asia/Seoul') => ({
  start: { dateTime: start, timeZone },
  end: { dateTime: end, timeZone },
})
const HOUR = timed('2026-03-02T09:00:00', '2026-03-02T10:00:00')

const insert = async (requestBody: GoogleEvent) => (await api.events.insert({ calendarId, requestBody })).data
const patch = async (eventId: string, requestBody: object, headers = {}) =>
  (await api.events.patch({ calendarId, eventId, requestBody }, { headers })).data
const list = async (query: calendar_v3.Params$Resource$Events$List = {}) =>
  (await api.events.list({ calendarId, ...query })).data
const starts = async (query = {}) =>
  (await list({ singleEvents: true, orderBy: 'startTime', ...query })).items!.map(
    ({ start }) => start!.date ?? start!.dateTime,
  )

describe('consent and tokens', () => {
  test('a consent grants the permissions that stayed ticked, and its code works once', async () => {
    const asked: Scope[] = ['calendar.app.created', 'calendar.events', 'openid', 'email']
    const { back } = await submit(asked, `email=${ME}&scope=calendar.events`)
    expect(back!.get('state')).toBe('abc')
    const exchange = { code: back!.get('code')!, codeVerifier: VERIFIER }
    const { tokens } = await oauthClient().getToken(exchange)
    expect(tokens.scope!.split(' ').sort()).toEqual([
      'https://www.googleapis.com/auth/calendar.events',
      'https://www.googleapis.com/auth/userinfo.email',
      'openid',
    ])
    expect(await refusalOf(oauthClient().getToken(exchange))).toBe('400 invalid_grant')
    expect(await refusalOf(clientWith(tokens).calendarList.list())).toBe('403 insufficientPermissions')

    const headers = { authorization: `Bearer ${tokens.access_token}` }
    const userinfo = await google.fetch('https://openidconnect.googleapis.com/v1/userinfo', { headers })
    expect(await userinfo.json()).toEqual({ sub: expect.any(String), email: ME, email_verified: true })
  })

  test.each([
    ['400 invalid_grant', { codeVerifier: 'other' }, undefined],
    ['400 invalid_grant', { redirect_uri: 'http://127.0.0.1:2/callback' }, undefined],
    ['401 invalid_client', {}, 'other'],
  ])('an exchange is refused with %s: %o, secret %s', async (refusal, wrong, secret) => {
    const { back } = await submit(['openid'], `email=${ME}`)
    const exchange = oauthClient(secret).getToken({
      code: back!.get('code')!,
      codeVerifier: VERIFIER,
      ...wrong,
    })
    expect(await refusalOf(exchange)).toBe(refusal)
  })

  test('the user can refuse, and a form on another site can’t answer the consent', async () => {
    expect(`${(await submit(['openid'], 'cancel=1')).back}`).toBe('error=access_denied&state=abc')
    for (const origin of ['https://elsewhere.example', 'null']) {
      expect(await submit(['openid'], `email=${ME}`, { origin })).toEqual({ status: 403 })
    }
    expect((await submit(['openid'], `email=${ME}`, { origin: google.origin })).status).toBe(303)
  })

  test('an expired token can be refreshed until the grant is revoked', async () => {
    const { access_token, refresh_token } = google.grant(ME)
    google.expireTokens(ME)
    expect(await refusalOf(clientWith({ access_token }).calendarList.list())).toBe('401 authError')
    await clientWith({ refresh_token }).calendarList.list()
    google.revoke(ME)
    expect(await refusalOf(clientWith({ refresh_token }).calendarList.list())).toBe('400 invalid_grant')
  })

  test('the scope for an app’s own calendars gives access to no other', async () => {
    const narrow = clientWith(google.grant(ME, ['calendar.app.created', 'calendar.calendarlist.readonly']))
    const made = (await narrow.calendars.insert({ requestBody: { summary: '기록' } })).data
    await narrow.events.insert({ calendarId: made.id!, requestBody: HOUR })
    expect((await narrow.calendarList.list()).data.items).toHaveLength(2)
    expect(await refusalOf(narrow.events.list({ calendarId }))).toBe('404 notFound')
    expect(await refusalOf(narrow.calendars.delete({ calendarId }))).toBe('404 notFound')
    await narrow.calendars.delete({ calendarId: made.id! })
    expect(await refusalOf(narrow.events.list({ calendarId: made.id! }))).toBe('404 notFound')
  })
})

describe('events', () => {
  test('an event is returned in the calendar’s zone, without fields that are empty, too long or not requested', async () => {
    const event = await insert({
      summary: '',
      start: { dateTime: '2026-03-02T00:00:00.789Z' },
      end: { dateTime: '2026-03-01T20:00:00', timeZone: 'America/New_York' },
      attendees: [{ email: ME }, { email: 'guest@example.com', organizer: true }],
      extendedProperties: { private: { ['k'.repeat(45)]: 'x', long: 'x'.repeat(2000) } },
      conferenceData: { conferenceId: 'abc' },
    })
    expect(event.start).toEqual({ dateTime: '2026-03-02T09:00:00+09:00' })
    expect(event.end).toEqual({ dateTime: '2026-03-02T10:00:00+09:00', timeZone: 'America/New_York' })
    expect(event.attendees).toEqual([
      { email: ME, responseStatus: 'needsAction', organizer: true, self: true },
      { email: 'guest@example.com', responseStatus: 'needsAction' },
    ])
    expect(event.extendedProperties).toEqual({ private: { long: 'x'.repeat(1024) } })
    expect([event.summary, event.conferenceData]).toEqual([undefined, undefined])
  })

  test.each<[string, GoogleEvent]>([
    ['400 timeRangeEmpty', timed('2026-03-02T10:00:00', '2026-03-02T09:00:00')],
    ['400 required', { ...HOUR, start: { dateTime: '2026-03-02T09:00:00' } }],
    [
      '400 required',
      { ...HOUR, start: { dateTime: '2026-03-02T00:00:00Z' }, recurrence: ['RRULE:FREQ=DAILY'] },
    ],
    ['400 invalid', { ...HOUR, start: { date: '2026-03-02' } }],
    ['400 invalid', { start: { date: '2026-02-30' }, end: { date: '2026-03-05' } }],
    ['400 invalid', timed('2026-03-02T09:00:00', undefined, 'Mars/Base')],
    ['400 invalid', { ...HOUR, id: 'with-dash' }],
    ['400 invalid', { ...HOUR, recurrence: ['RRULE:FREQ=DAILY;INTERVAL=0'] }],
    ['400 invalid', { ...HOUR, recurrence: ['DTSTART:20260302T000000Z', 'RRULE:FREQ=DAILY'] }],
  ])('%s for %j', async (refusal, event) => {
    expect(await refusalOf(insert(event))).toBe(refusal)
    expect(google.account().events(ME)).toEqual([])
  })

  test('a patch merges fields, removes them with null, and needs the current etag', async () => {
    const { id, etag } = await insert({ ...HOUR, extendedProperties: { private: { a: '1', b: '2' } } })
    const days = { start: { date: '2026-03-02' }, end: { date: '2026-03-03' } }
    expect(await refusalOf(patch(id!, days))).toBe('400 invalid')
    const change = {
      start: { ...days.start, dateTime: null, timeZone: null },
      end: { ...days.end, dateTime: null, timeZone: null },
      extendedProperties: { private: { a: null, c: '3' } },
    }
    const { start, end, extendedProperties } = await patch(id!, change, { 'if-match': etag })
    expect({ start, end, ...extendedProperties }).toEqual({ ...days, private: { b: '2', c: '3' } })
    expect(await refusalOf(patch(id!, {}, { 'if-match': etag }))).toBe('412 conditionNotMet')
  })

  test('a deleted event stays cancelled and keeps its id', async () => {
    const event = { calendarId, eventId: 'abcde' }
    await insert({ ...HOUR, id: 'abcde' })
    await api.events.delete(event)
    expect((await api.events.get(event)).data.status).toBe('cancelled')
    expect((await patch('abcde', { summary: '다시' })).status).toBe('cancelled')
    expect((await list()).items).toEqual([])
    expect(await refusalOf(api.events.delete(event))).toBe('410 deleted')
    expect(await refusalOf(insert({ ...HOUR, id: 'abcde' }))).toBe('409 duplicate')
    google.patchOfDeleted = 403
    expect(await refusalOf(patch('abcde', {}))).toBe('403 forbidden')
  })

  test('a guest can only reply, a reader can’t write, and free/busy shows no title', async () => {
    const me = google.account()
    const attendees = [{ email: 'host@example.com' }, { email: ME }]
    const { id } = me.insert(ME, { ...HOUR, organizer: attendees[0], attendees })
    expect(await refusalOf(patch(id!, { summary: '내 것' }))).toBe('403 forbiddenForNonOrganizer')
    const reply = { email: ME, responseStatus: 'accepted' }
    expect(await patch(id!, { attendeesOmitted: true, attendees: [reply] })).toMatchObject({
      attendees: [reply],
    })
    expect(me.event(ME, id!).attendees).toMatchObject([{ responseStatus: 'needsAction' }, reply])

    const busy = me.addCalendar({ summary: '동료', accessRole: 'freeBusyReader' })
    me.insert(busy.id, { ...HOUR, summary: '비밀' })
    expect((await list({ calendarId: busy.id })).items!.map(event => event.summary)).toEqual([undefined])
    const write = api.events.insert({ calendarId: busy.id, requestBody: HOUR })
    expect(await refusalOf(write)).toBe('403 requiredAccessLevel')
  })

  test('lists are filtered by time, property and words, and refuse parameters that the app never sends', async () => {
    await insert({ ...HOUR, summary: 'Cover 검토', extendedProperties: { private: { key: 'a=b' } } })
    const count = async (query: object) => (await list(query)).items!.length
    expect(await count({ timeMin: '2026-03-02T00:59:59Z', timeMax: '2026-03-03T00:00:00Z' })).toBe(1)
    expect(await count({ timeMin: '2026-03-02T01:00:00Z' })).toBe(0)
    expect(await count({ timeMax: '2026-03-02T00:00:00.999Z' })).toBe(0)
    expect(await count({ privateExtendedProperty: ['key=a=b'] })).toBe(1)
    expect(await count({ privateExtendedProperty: ['other=a=b'] })).toBe(0)
    expect([await count({ q: '검토 cover' }), await count({ q: '검토 back' })]).toEqual([1, 0])
    expect(await refusalOf(list({ orderBy: 'startTime' }))).toBe('400 badRequest')
    expect(await refusalOf(list({ showDeleted: true }))).toBe('400 invalidParameter')
  })
})

describe('series', () => {
  const newYork = (start: string) => timed(start, start, 'America/New_York')
  const day = (date: string) => ({ start: { date }, end: { date } })

  test.each([
    [
      'a time in a gap moves later',
      newYork('2026-03-07T02:30:00'),
      ['RRULE:FREQ=DAILY;COUNT=3'],
      ['2026-03-07T16:30:00+09:00', '2026-03-08T16:30:00+09:00', '2026-03-09T15:30:00+09:00'],
    ],
    [
      'a time that occurs twice is the first',
      newYork('2026-10-31T01:30:00'),
      ['RRULE:FREQ=DAILY;UNTIL=20261101T053000Z'],
      ['2026-10-31T14:30:00+09:00', '2026-11-01T14:30:00+09:00'],
    ],
    [
      'a missing date is skipped',
      day('2024-02-29'),
      ['RRULE:FREQ=YEARLY;COUNT=2'],
      ['2024-02-29', '2028-02-29'],
    ],
    [
      'dates are added and taken out',
      day('2026-03-02'),
      [
        'RRULE:FREQ=WEEKLY;BYDAY=MO;UNTIL=20260316',
        'EXDATE;VALUE=DATE:20260309',
        'RDATE;VALUE=DATE:20260310',
      ],
      ['2026-03-02', '2026-03-10', '2026-03-16'],
    ],
    ['a rule that never matches ends', day('2026-03-02'), ['RRULE:FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30'], []],
  ])('%s', async (_name, times, recurrence, expected) => {
    await insert({ ...times, recurrence })
    expect(await starts()).toEqual(expected)
  })

  test('exceptions are kept when the master changes, unless its rule no longer has their dates', async () => {
    const master = await insert({ ...HOUR, recurrence: ['RRULE:COUNT=4;INTERVAL=1;FREQ=DAILY'] })
    expect(master.recurrence).toEqual(['RRULE:FREQ=DAILY;COUNT=4'])
    const moved = await patch(`${master.id}_20260303T000000Z`, {
      ...timed('2026-03-20T12:00:00'),
      summary: '옮김',
    })
    expect(moved.originalStartTime!.dateTime).toBe('2026-03-03T09:00:00+09:00')
    await api.events.delete({ calendarId, eventId: `${master.id}_20260304T000000Z` })
    await patch(master.id!, { summary: '전체' })

    const instances = (await api.events.instances({ calendarId, eventId: master.id! })).data.items!
    expect(instances.map(event => event.summary)).toEqual(['전체', '전체', '옮김'])
    expect((await list()).items!.map(event => event.status).sort()).toEqual([
      'cancelled',
      'confirmed',
      'confirmed',
    ])
    await patch(master.id!, { recurrence: ['RRULE:FREQ=DAILY;COUNT=1'] })
    expect(await starts()).toEqual(['2026-03-02T09:00:00+09:00'])
    expect(await refusalOf(api.events.get({ calendarId, eventId: moved.id! }))).toBe('404 notFound')
  })

  test('with small pages after an empty one, an endless series and single events are each listed once', async () => {
    await insert({ ...HOUR, recurrence: ['RRULE:FREQ=DAILY'] })
    await insert(timed('2026-03-03T09:00:00'))
    google.pages = { size: 2, emptyFirst: true }
    const pages = []
    for (let pageToken: string | undefined; pages.length < 4; ) {
      const page = await list({ singleEvents: true, pageToken })
      pages.push(page.items!.map(event => Number(event.start!.dateTime!.slice(8, 10))))
      pageToken = page.nextPageToken!
    }
    expect(pages).toEqual([[], [2, 3], [3, 4], [5, 6]])
  })
})

test('a fault affects the method that it names, and the log shows each request', async () => {
  const { id } = await insert(HOUR)
  google.requests.length = 0
  void google.faults.dropAnswer(/^PATCH /)
  await api.events.get({ calendarId, eventId: id! })
  await expect(patch(id!, { summary: '도착' })).rejects.toThrow()
  expect(google.account().event(ME, id!).summary).toBe('도착')
  const path = `/calendar/v3/calendars/${ME}/events/${id}`
  expect(google.requests).toMatchObject([
    { method: 'GET', path },
    { method: 'PATCH', path, body: { summary: '도착' }, status: 200 },
  ])
})

test('a request with an invalid address is refused, and the next one is answered', async () => {
  const { host, port } = new URL(google.origin)
  const socket = connect(Number(port), '127.0.0.1')
  socket.write(`GET // HTTP/1.1\r\nhost: ${host}\r\nconnection: close\r\n\r\n`)
  expect((await socket.toArray()).join('')).toMatch(/^HTTP\/1.1 400/)
  await api.calendarList.list()
})

test('the examples and grants are kept across a restart, in files that only their owner can read', async () => {
  using folder = tempFolder()
  await google.stop()
  google = await startGoogle({ folder: folder.path })
  seedGoogle(google, new Date('2026-03-04T00:00:00Z'))
  const { refresh_token } = google.grant(ME)
  if (process.platform !== 'win32') {
    for (const file of readdirSync(folder.path))
      expect(statSync(join(folder.path, file)).mode & 0o077).toBe(0)
  }
  await google.stop()

  google = await startGoogle({ folder: folder.path })
  api = clientWith({ refresh_token })
  expect(
    await starts({ timeMin: '2026-03-02T00:00:00+09:00', timeMax: '2026-03-03T00:00:00+09:00' }),
  ).toEqual(['2026-03-02T07:30:00+09:00', '2026-03-02T17:00:00+09:00'])
  await google.stop()
  google = await startGoogle()
})
