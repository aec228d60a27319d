import { Faults } from '../cloud/faults.ts'
import { type Answer, type Call, json, listen, withoutProxy } from '../cloud/http.ts'
import { GoogleAccount } from './account.ts'
import { type Behaviour, CALENDAR_API, CalendarApi, decoded } from './calendar-api.ts'
import { Calendars } from './calendars.ts'
import { notFound } from './errors.ts'
import { Events } from './events.ts'
import { OAuth } from './oauth.ts'
import { fullScope, SCOPES, type Scope } from './scopes.ts'
import { GoogleStore } from './store.ts'

const GOOGLE_ORIGINS = /^https:\/\/(accounts\.google|(oauth2|openidconnect|www)\.googleapis)\.com(?=\/)/
const USUAL_ACCOUNT = 'haneul@example.com'

export interface GoogleOptions {
  /** The folder for the data; without one, it is kept in memory. */
  folder?: string
  port?: number
  /** Whether to keep `requests`, which grows without limit. */
  logsRequests?: boolean
}

export interface LoggedRequest {
  method: string
  path: string
  query: Record<string, string>
  body?: unknown
  ifMatch?: string
  /** Undefined until it is answered. */
  status?: number
}

export interface ConsentChoices {
  /** The account to choose; by default the hinted one, or else the usual one. */
  email?: string
  untick?: Scope[]
  refuse?: boolean
  /** Replaces the client's own `state` in the redirect. */
  state?: string
  withoutRefreshToken?: boolean
}

/** Starts the stand-in for Google's sign-in and Calendar API on this machine. */
export async function startGoogle(options: GoogleOptions = {}): Promise<Google> {
  const google = new Google(options.folder)
  await google.listen(options)
  return google
}

/** The stand-in: its address, and what a test can change without the app. */
export class Google {
  origin = ''
  readonly faults = new Faults()
  readonly requests: LoggedRequest[] = []
  readonly #store: GoogleStore
  readonly #calendars: Calendars
  readonly #events: Events
  readonly #oauth: OAuth
  readonly #api: CalendarApi
  #stopListening = async () => {}

  constructor(folder?: string) {
    this.#store = new GoogleStore(folder)
    this.#calendars = new Calendars(this.#store)
    this.#events = new Events(this.#store)
    this.#oauth = new OAuth(this.#store, this.#calendars)
    this.#api = new CalendarApi(this.#calendars, this.#events)
  }

  async listen({ port = 0, logsRequests = true }: GoogleOptions) {
    const watch = logsRequests ? (call: Call) => this.#log(call) : undefined
    try {
      const { origin, stop } = await listen(call => this.#handle(call), { port, faults: this.faults, watch })
      this.origin = origin
      this.#stopListening = stop
    } catch (error) {
      this.#store.close()
      throw error
    }
  }

  async stop() {
    await this.#stopListening()
    this.#store.close()
  }

  [Symbol.asyncDispose]() {
    return this.stop()
  }

  get client() {
    return { clientId: this.#oauth.clientId, clientSecret: this.#store.clientSecret }
  }

  /** The configuration as environment variables for the app. */
  get environment(): Record<string, string> {
    return {
      GOOGLE_CLIENT_ID: this.client.clientId,
      GOOGLE_CLIENT_SECRET: this.client.clientSecret,
      ORVANEL_GOOGLE_ORIGIN: this.origin,
      ...withoutProxy(),
    }
  }

  /** `fetch` that sends Google's requests to this stand-in. */
  readonly fetch = (address: string | URL | Request, init?: RequestInit): Promise<Response> =>
    address instanceof Request
      ? fetch(new Request(this.#ownAddress(address.url), address), init)
      : fetch(this.#ownAddress(String(address)), init)

  set pages(paging: Behaviour['pages']) {
    this.#api.behaviour.pages = paging
  }

  /** The status of a PATCH for a deleted event; with 200 the event stays cancelled. */
  set patchOfDeleted(status: Behaviour['patchOfDeleted']) {
    this.#api.behaviour.patchOfDeleted = status
  }

  /** Whether texts are stored without white space around them. */
  set trimsTexts(trims: Behaviour['trimsTexts']) {
    this.#api.behaviour.trimsTexts = trims
  }

  set offline(offline: boolean) {
    this.faults.offline = offline
  }

  /** The lifetime in seconds of access tokens issued from now on. */
  set tokenLifetime(seconds: number) {
    this.#oauth.tokenLifetime = seconds
  }

  get isEmpty(): boolean {
    return !this.#calendars.people().length
  }

  /** The account of an address, created if there is none. */
  account(
    email = USUAL_ACCOUNT,
    { timeZone = 'Asia/Seoul', name = email.split('@')[0]! } = {},
  ): GoogleAccount {
    this.#calendars.signUp(email, name, timeZone)
    return new GoogleAccount(email, this.#calendars, this.#events)
  }

  /** Answers the consent page like a user, and returns the page that the client shows afterwards. */
  async consent(address: string, choices: ConsentChoices = {}): Promise<Response> {
    const page = new URL(this.#ownAddress(address))
    if (choices.state !== undefined) page.searchParams.set('state', choices.state)
    if (choices.withoutRefreshToken) page.searchParams.delete('access_type')
    const { email } = this.account(choices.email ?? page.searchParams.get('login_hint') ?? undefined)
    const form = new URLSearchParams({ email, ...(choices.refuse && { cancel: '1' }) })
    for (const scope of this.#oauth.readConsentRequest(page.searchParams).scopes) {
      if (!choices.untick?.includes(scope)) form.append('scope', scope)
    }
    return fetch(page, { method: 'POST', body: form })
  }

  /** The tokens that a consent would give. */
  grant(email = USUAL_ACCOUNT, scopes: readonly Scope[] = SCOPES) {
    return this.#oauth.grant({ email: this.account(email).email, scope: scopes.map(fullScope).join(' ') })
  }

  /** Access tokens issued so far are refused; they can be refreshed. */
  expireTokens(email = USUAL_ACCOUNT) {
    this.#oauth.expireTokens(email)
  }

  /** The user sets a Google client of another project in `.env`. */
  changeClient() {
    this.#oauth.changeClient()
  }

  /** The user removes the app's access in their Google account. */
  revoke(email = USUAL_ACCOUNT) {
    this.#oauth.revoke(email)
  }

  #handle(call: Call): Answer {
    if (call.path.startsWith(`${CALENDAR_API}/`)) return this.#api.handle(call, this.#oauth.bearer(call))
    switch (`${call.method} ${call.path}`) {
      case 'GET /o/oauth2/v2/auth':
        return this.#oauth.page(call)
      case 'POST /o/oauth2/v2/auth':
        return this.#oauth.decide(call)
      case 'POST /token':
        return this.#oauth.token(call)
      case 'GET /v1/userinfo':
        return this.#oauth.userinfo(call)
    }
    throw notFound()
  }

  #log(call: Call) {
    const isForm = call.headers['content-type']?.startsWith('application/x-www-form-urlencoded')
    const logged: LoggedRequest = {
      method: call.method,
      path: decoded(call.path),
      query: Object.fromEntries(call.query),
      body: isForm ? Object.fromEntries(new URLSearchParams(call.body.toString())) : json(call),
      ifMatch: call.headers['if-match'],
    }
    this.requests.push(logged)
    return ({ status }: Answer) => {
      logged.status = status
    }
  }

  #ownAddress(address: string): string {
    return address.replace(GOOGLE_ORIGINS, this.origin)
  }
}
