import { readZone } from '#main/clock.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import { logFailure } from '#shared/log.ts'
import type { CalendarStatus, ScheduleAccount } from '#shared/records/calendar.ts'
import type { DedupeReport, ProbeStep } from './connection.ts'
import { dedupeCalendars } from './dedupe.ts'
import type { GoogleAccess } from './google/addresses.ts'
import {
  checkCalendar,
  KV_CALENDAR_ID,
  KV_PLAN_CALENDAR_ID,
  LEDGER_CALENDAR,
  PLAN_CALENDAR,
} from './google/app-calendar.ts'
import { GoogleAuth, type TokenStore } from './google/auth.ts'
import { GoogleHttp, hasStatus, type TokenSource } from './google/http.ts'
import { authorizeViaLoopback } from './google/loopback.ts'
import { EVENTS_SCOPE, type GoogleClient, grantedScopes, SCOPES, type TokenResponse } from './google/oauth.ts'
import { CALENDAR_LIST_PATH } from './google/paths.ts'
import type { CalendarListQuery, GoogleCalendarEntry, KeyValueStore } from './google/types.ts'
import { type SwitchableCalendarClient, UnconfiguredCalendarClient } from './ledger/calendar-client.ts'
import { GoogleCalendarClient } from './ledger/google-calendar-client.ts'
import { GooglePlanClient } from './plan/google-plan-client.ts'
import { type SwitchablePlanClient, UnconfiguredPlanClient } from './plan/plan-client.ts'
import { GoogleScheduleClient } from './schedule/client.ts'

/** The address of the Google account that the profile writes to. It is kept after the grant is revoked. */
export const PRIMARY_EMAIL_KEY = 'google.primaryEmail'

/** Set once the user has granted access to their own events; then a new consent asks for it again. */
export const KV_EVENTS_ACCESS = 'google.eventsAccess'

const NO_GRANT = refusalText('calendarNotConnected')

export interface CalendarManagerDeps {
  /** A function, since the OAuth client may change. */
  client(): GoogleClient | null
  google: GoogleAccess
  store: TokenStore
  kv: KeyValueStore
  ledger: SwitchableCalendarClient
  plan: SwitchablePlanClient
  /** The zone in which plans are written; the device's unless given. */
  timeZone?(): string
  onConnected(): void
}

/** What the calendar server needs to take over this device's calendars. */
export interface MigrationAccess {
  legacyAccessToken: string
  ledgerId: string | null
  planId: string | null
}

/** This device's own connection to the primary Google account: its grant, and the clients that use it. */
export class CalendarManager {
  private readonly deps: CalendarManagerDeps
  private auth: GoogleAuth | null = null
  private clients: { ledger: GoogleCalendarClient; plan: GooglePlanClient } | null = null
  private connecting: Promise<CalendarStatus> | null = null

  constructor(deps: CalendarManagerDeps) {
    this.deps = deps
  }

  /** Uses a stored grant, without a request. */
  init(): void {
    const client = this.deps.client()
    if (!client || !this.authOf(client).isConnected()) return
    this.installClient()
    void this.rememberEventsAccess()
  }

  status(): CalendarStatus {
    if (!this.deps.client()) return { state: 'no-credentials' }
    if (!this.auth?.isConnected()) return { state: 'not-connected' }
    if (!this.auth.hasScope(EVENTS_SCOPE)) return { state: 'connected' }
    return { state: 'connected', eventsAccess: true, timeZone: currentZone() }
  }

  /** Asks for consent in the browser. Calls made meanwhile share its result. */
  connect(events = false, signal?: AbortSignal): Promise<CalendarStatus> {
    this.connecting ??= this.authorize(events, signal).finally(() => {
      this.connecting = null
    })
    return this.connecting
  }

  connectEvents(signal?: AbortSignal): Promise<CalendarStatus> {
    return this.connect(true, signal)
  }

  /** `verify` asks Google for the address instead of using the stored one. */
  async account(verify = false): Promise<ScheduleAccount> {
    let email = verify ? null : await this.deps.kv.get(PRIMARY_EMAIL_KEY)
    if (!email && this.auth?.isConnected()) {
      email = await primaryEmail(this.http(this.auth)).catch(() => null)
      if (email) await this.rememberEmail(email)
    }
    return {
      id: 'primary',
      email,
      primary: true,
      connected: this.auth?.isConnected() ?? false,
      eventsAccess: this.auth?.hasScope(EVENTS_SCOPE) ?? false,
    }
  }

  /** A client for the user's own events; refuses when the grant doesn't cover them. */
  schedule(): GoogleScheduleClient {
    if (!this.auth?.hasScope(EVENTS_SCOPE)) throw refusal('connectGoogleEventsFirst')
    return new GoogleScheduleClient({ auth: this.auth, kv: this.deps.kv, fetch: this.deps.google.fetch })
  }

  /** Null without a stored grant. */
  async migrationAccess(): Promise<MigrationAccess | null> {
    const { store, kv } = this.deps
    if (!store.load()) return null
    if (!this.auth?.isConnected()) throw refusal('calendarGrantFirst')
    return {
      legacyAccessToken: await this.auth.accessToken(),
      ledgerId: await kv.get(KV_CALENDAR_ID),
      planId: await kv.get(KV_PLAN_CALENDAR_ID),
    }
  }

  async probe(): Promise<ProbeStep[]> {
    const { auth, clients, deps } = this
    if (!auth || !clients) return [{ step: '연결 확인', ok: false, detail: NO_GRANT }]
    const { probeCalendar } = await import('./probe/probe.ts')
    return probeCalendar({ ...clients, auth, kv: deps.kv, fetch: deps.google.fetch })
  }

  async dedupe(): Promise<DedupeReport[]> {
    if (!this.auth?.isConnected()) throw refusal('calendarNotConnected')
    try {
      return await dedupeCalendars(this.http(this.auth), this.deps.kv, [LEDGER_CALENDAR, PLAN_CALENDAR])
    } finally {
      // Also after a failure: the clients may have cached the id of a calendar that is now deleted.
      this.installClient()
    }
  }

  /** New clients read the stored calendar ids again. */
  installClient(): void {
    if (!this.auth?.isConnected()) return
    const { kv, google } = this.deps
    const deps = { auth: this.auth, kv, fetch: google.fetch }
    this.clients = {
      ledger: new GoogleCalendarClient(deps),
      plan: new GooglePlanClient({ ...deps, timeZone: this.deps.timeZone ?? currentZone }),
    }
    this.deps.ledger.set(this.clients.ledger)
    this.deps.plan.set(this.clients.plan)
  }

  /** The installed clients. Null without a grant. */
  googleClients() {
    return this.clients
  }

  dropGrant(): void {
    this.auth?.disconnect()
    this.handleAuthLost()
  }

  handleAuthLost(): void {
    this.clients = null
    this.deps.ledger.set(new UnconfiguredCalendarClient())
    this.deps.plan.set(new UnconfiguredPlanClient())
  }

  /** The old grant and the stored ids are replaced only after the new grant has passed every check. */
  private async authorize(events: boolean, signal?: AbortSignal): Promise<CalendarStatus> {
    const { google, kv, onConnected } = this.deps
    signal?.throwIfAborted()
    const client = this.deps.client()
    if (!client) throw refusal('googleClientMissing')
    const auth = this.authOf(client)
    const withEvents = [...SCOPES, EVENTS_SCOPE]
    // Reconnecting never takes access to the user's events away.
    const required = events || auth.hasScope(EVENTS_SCOPE) ? withEvents : SCOPES
    // After Google has revoked a grant that had it, the user may leave it out.
    const scopes = (await kv.get(KV_EVENTS_ACCESS)) === null ? required : withEvents
    const tiedEmail = await this.tiedEmail(auth, signal)

    const tokens = await authorizeViaLoopback({ ...client, scopes }, google, { signal })
    checkScopes(required, tokens)
    const http = this.http({ accessToken: async () => tokens.access_token })
    const email = await primaryEmail(http, signal)
    if (tiedEmail && email !== tiedEmail) throw refusal('reconnectWithTheGoogleAccountConnectedBefore')
    const deletedKeys = await this.checkStoredCalendars(http, tiedEmail !== null, signal)

    signal?.throwIfAborted()
    auth.adoptTokens(tokens)
    if (email) await this.rememberEmail(email)
    await this.rememberEventsAccess()
    for (const key of deletedKeys) await kv.del(key).catch(logFailure('forgetting a deleted calendar'))
    this.installClient()
    onConnected()
    return this.status()
  }

  /** The account that this profile already writes to, if any. */
  private async tiedEmail(auth: GoogleAuth, signal?: AbortSignal): Promise<string | null> {
    if (!auth.isConnected()) return this.deps.kv.get(PRIMARY_EMAIL_KEY)
    const email = await primaryEmail(this.http(auth), signal)
    if (!email) throw refusal('couldNotIdentifyTheConnectedGoogleAccount')
    return email
  }

  /**
   * Fails when a new grant can't reach the calendars that the profile writes to. Only for the same account
   * does a 404 mean that the user deleted a calendar; the result has the keys of those.
   */
  private async checkStoredCalendars(http: GoogleHttp, sameAccount: boolean, signal?: AbortSignal) {
    const deletedKeys: string[] = []
    for (const key of [KV_CALENDAR_ID, KV_PLAN_CALENDAR_ID]) {
      const calendarId = await this.deps.kv.get(key)
      try {
        if (calendarId) await checkCalendar(http, calendarId, signal)
      } catch (error) {
        if (!(sameAccount && hasStatus(error, 404))) throw error
        deletedKeys.push(key)
      }
    }
    return deletedKeys
  }

  private rememberEmail(email: string): Promise<void> {
    return this.deps.kv.set(PRIMARY_EMAIL_KEY, email).catch(logFailure('storing the Google address'))
  }

  private async rememberEventsAccess(): Promise<void> {
    if (!this.auth?.hasScope(EVENTS_SCOPE)) return
    await this.deps.kv.set(KV_EVENTS_ACCESS, 'granted').catch(logFailure('storing the access to events'))
  }

  private authOf(client: GoogleClient): GoogleAuth {
    const { store, google } = this.deps
    this.auth ??= new GoogleAuth(client, store, google.fetch, () => this.handleAuthLost())
    return this.auth
  }

  private http(auth: TokenSource): GoogleHttp {
    return new GoogleHttp(auth, this.deps.google.fetch)
  }
}

/** The user can untick permissions on the consent page. If Google names none, access to events isn't assumed. */
function checkScopes(required: string[], tokens: TokenResponse): void {
  const granted = grantedScopes(tokens) ?? SCOPES
  if (!required.every(scope => granted.includes(scope))) throw refusal('allowAllGoogleCalendarPermissions')
}

/** An account's address is the id of its primary calendar. */
export async function primaryEmail(http: GoogleHttp, signal?: AbortSignal): Promise<string | null> {
  const query = { maxResults: 250 } satisfies CalendarListQuery
  const isPrimary = (calendar: GoogleCalendarEntry) => calendar.primary === true
  return (await http.find(CALENDAR_LIST_PATH, { query, signal }, isPrimary))?.id ?? null
}

/** The device's current time zone, which changes when the user travels. */
export function currentZone(): string {
  readZone()
  return Intl.DateTimeFormat().resolvedOptions().timeZone
}
