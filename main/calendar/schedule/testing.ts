// Helpers for the tests of the schedule: a client that talks to the stand-in for Google.
import { randomUUID } from 'node:crypto'
import { onTestFinished } from 'vitest'
import { type Google, startGoogle } from '#local/google/google.ts'
import type { CalendarEntry, EventInput, SeriesChange } from '#shared/records/calendar.ts'
import type { KeyValueStore } from '../google/types.ts'
import { GoogleScheduleClient } from './client.ts'

export const ME = 'haneul@example.com'
export const MARCH = ['2026-03-01T00:00:00+09:00', '2026-04-01T00:00:00+09:00'] as const

export function memoryKv(): KeyValueStore {
  const values = new Map<string, string>()
  return {
    get: async key => values.get(key) ?? null,
    set: async (key, value) => void values.set(key, value),
    del: async key => void values.delete(key),
  }
}

export function clientOf(google: Google, email = ME, kv = memoryKv()): GoogleScheduleClient {
  const { access_token } = google.grant(email)
  return new GoogleScheduleClient({
    auth: { accessToken: async () => access_token },
    kv,
    fetch: google.fetch,
  })
}

export async function connected() {
  const google = await startGoogle()
  onTestFinished(() => google.stop())
  const kv = memoryKv()
  const me = google.account(ME)
  const client = clientOf(google, ME, kv)
  const march = (calendar = ME) => client.events(calendar, ...MARCH)
  return {
    google,
    kv,
    me,
    client,
    march,
    writes: () => google.requests.filter(request => request.method !== 'GET'),
    /** "day hour" of all occurrences in March, as Google lists them. */
    starts: () =>
      me.instances(ME, ...MARCH).map(({ start }) => dayAndHour(start?.dateTime ?? start?.date ?? '')),
    /** The calendar screen's request to change the series from its occurrence on a day of March. */
    async seriesChange(day: number, scope: SeriesChange['scope'], edit: Partial<EventInput> | null) {
      const entry = (await march()).find(({ start }) => start.startsWith(onDay(day)))!
      const { master } = await client.series(ME, entry.id)
      const input = edit && { ...inputOf(entry), ...edit }
      const change = { scope, requestId: randomUUID(), masterId: master.id, masterEtag: master.etag, input }
      return { change, save: () => client.changeSeries(ME, entry.id, entry.etag, change) }
    },
  }
}

const onDay = (day: number) => `2026-03-${String(day).padStart(2, '0')}`
const at = (day: number, hour: number) => `${onDay(day)}T${String(hour).padStart(2, '0')}:00:00+09:00`
const dayAndHour = (start: string) => `${start.slice(8, 10)} ${start.slice(11, 13)}`.trim()

/** One hour of a day in March 2026, in Seoul. */
export const hourOn = (day: number, hour = 9) => ({ start: at(day, hour), end: at(day, hour + 1) })

/** The same, as Google's event. */
export const googleHour = (day: number, hour = 9) => ({
  start: { dateTime: at(day, hour), timeZone: 'Asia/Seoul' },
  end: { dateTime: at(day, hour + 1), timeZone: 'Asia/Seoul' },
})

export const meeting = (fields: Partial<EventInput> = {}): EventInput => ({
  title: '회의',
  description: '',
  location: '',
  allDay: false,
  ...hourOn(2),
  ...fields,
})

export function inputOf({ title, description, location, allDay, start, end }: CalendarEntry): EventInput {
  return { title, description, location, allDay, start, end }
}

/** The fields that make an event someone else's invitation. */
export const invitation = {
  organizer: { email: 'mina@example.com' },
  attendees: [{ email: 'mina@example.com', responseStatus: 'accepted' }, { email: ME }],
}
