import { randomBytes, randomInt } from 'node:crypto'
import type { calendar_v3 } from '@googleapis/calendar'
import { invalid, notFound, refused } from './errors.ts'
import type { GoogleStore } from './store.ts'
import { isZone } from './zones.ts'

export const ROLES = ['freeBusyReader', 'reader', 'writerWithoutPrivateAccess', 'writer', 'owner'] as const
export type Role = (typeof ROLES)[number]

/** An account's settings for a calendar in its list. */
export interface ListSettings {
  accessRole: Role
  selected?: boolean
  backgroundColor?: string
  summaryOverride?: string
  hidden?: boolean
  /** Listed, but its events answer 404, like a subscribed calendar whose owner has deleted it. */
  unreadable?: boolean
}

export interface Calendar extends ListSettings {
  id: string
  summary: string
  timeZone: string
  primary?: boolean
  /** Created through the API, so that the scope `calendar.app.created` gives access to it. */
  madeByClient: boolean
}

export type NewCalendar = Pick<Calendar, 'summary'> & Partial<Omit<Calendar, 'primary'>>

export interface Person {
  email: string
  sub: string
  name: string
  timeZone: string
}

const LISTED = `SELECT id, summary, time_zone AS timeZone, made_by_client AS madeByClient, entry
                  FROM calendar_list JOIN calendars ON id = calendar_id WHERE email = ?`

type ListedRow = Pick<Calendar, 'id' | 'summary' | 'timeZone'> & { madeByClient: number; entry: string }

/** The Google accounts and the calendars in their lists. */
export class Calendars {
  readonly #store: GoogleStore

  constructor(store: GoogleStore) {
    this.#store = store
  }

  people(): Person[] {
    return this.#store.all<Person>(
      'SELECT email, sub, name, time_zone AS timeZone FROM accounts ORDER BY rowid',
    )
  }

  person(email: string): Person | undefined {
    return this.people().find(person => person.email === email)
  }

  /** Creates the account and its primary calendar, unless they exist. */
  signUp(email: string, name: string, timeZone: string) {
    if (this.person(email)) return
    this.#store.transaction(() => {
      const sub = `1${randomInt(1e9, 1e10)}${randomInt(1e9, 1e10)}`
      this.#store.run('INSERT INTO accounts VALUES (?, ?, ?, ?)', email, sub, name, timeZone)
      this.add(email, { id: email, summary: email, selected: true, backgroundColor: '#9fe1e7' })
    })
  }

  list(email: string): Calendar[] {
    const rows = this.#store.all<ListedRow>(`${LISTED} ORDER BY calendar_list.rowid`, email)
    return rows.map(row => toCalendar(row, email))
  }

  get(email: string, id: string): Calendar {
    const row = this.#store.get<ListedRow>(`${LISTED} AND id = ?`, email, id === 'primary' ? email : id)
    if (!row) throw notFound()
    return toCalendar(row, email)
  }

  add(email: string, calendar: NewCalendar): Calendar {
    const {
      id = `${randomBytes(32).toString('hex')}@group.calendar.google.com`,
      summary,
      timeZone = this.person(email)!.timeZone,
      madeByClient,
      ...settings
    } = calendar
    if (!summary || typeof summary !== 'string') throw refused(400, 'required', 'Missing title.')
    if (!isZone(timeZone)) throw invalid('Invalid time zone.')
    this.#store.transaction(() => {
      this.#store.run(
        'INSERT INTO calendars VALUES (?, ?, ?, ?)',
        id,
        summary,
        timeZone,
        madeByClient ? 1 : 0,
      )
      this.share(id, email, { accessRole: 'owner', ...settings })
    })
    return this.get(email, id)
  }

  share(id: string, email: string, settings: ListSettings) {
    const entry = JSON.stringify({ backgroundColor: '#b99aff', ...settings })
    this.#store.run('INSERT OR REPLACE INTO calendar_list VALUES (?, ?, ?)', email, id, entry)
  }

  delete(id: string) {
    this.#store.run('DELETE FROM calendars WHERE id = ?', id)
  }
}

export const hasRole = (calendar: Calendar, role: Role) =>
  ROLES.indexOf(calendar.accessRole) >= ROLES.indexOf(role)

export function listEntry(calendar: Calendar): calendar_v3.Schema$CalendarListEntry {
  const { madeByClient: _madeByClient, unreadable: _unreadable, selected, ...entry } = calendar
  return { kind: 'calendar#calendarListEntry', ...entry, ...(selected && { selected }) }
}

function toCalendar({ entry, madeByClient, ...row }: ListedRow, email: string): Calendar {
  return {
    ...row,
    ...JSON.parse(entry),
    madeByClient: madeByClient === 1,
    ...(row.id === email && { primary: true }),
  }
}
