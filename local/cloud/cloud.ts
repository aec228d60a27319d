import { randomBytes } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { type Account, Accounts } from './accounts.ts'
import { type AiFeature, AiRoutes, type FeatureSettings } from './ai/ai-routes.ts'
import { ApiServer } from './api-server.ts'
import { type MakeCalendarService, noCalendarService } from './calendar-service.ts'
import { databaseApi } from './database-api.ts'
import { Faults } from './faults.ts'
import { type Call, type Listening, listen, Refused, withoutProxy } from './http.ts'
import { Images } from './images.ts'
import { Objects } from './objects.ts'
import { PLANNER_TABLES, type PlannerTable } from './schema.ts'
import { ServerClock } from './server-clock.ts'
import { SignIn } from './sign-in.ts'
import { type Row, Store } from './store.ts'
import { SyncService } from './sync-service.ts'
import { bearer, isClaims, readToken } from './tokens.ts'

export interface CloudOptions {
  /** The folder for all of the cloud's data; created if missing. */
  folder: string
  /**
   * The first of three consecutive ports. Without one the system chooses, but accounts belong to an origin,
   * so keep the same one.
   */
  port?: number
  /** Instead of a port: the `identity` of an earlier start, for apps that are still running. */
  identity?: CloudIdentity
  /** See local/calendar-server. Without it, no calendar can move to the server. */
  calendar?: MakeCalendarService
}

interface CloudIdentity {
  ports: number[]
  publishableKey: string
}

/** Starts the back end, the sync service and the API server on this machine, with one database. */
export async function startCloud(options: CloudOptions): Promise<Cloud> {
  const { folder, port = 0, identity } = options
  const store = new Store(folder)
  // Secret, unlike the real one: the sign-in page asks for no password, so the key gives access to every
  // account. New for each start, since a program that later takes the ports would receive the old one.
  const publishableKey = identity?.publishableKey ?? `sb_publishable_${randomBytes(24).toString('base64url')}`
  const accounts = new Accounts(store)
  const objects = new Objects(store, accounts)
  const signIn = new SignIn(store, accounts)
  const clock = new ServerClock()
  const ai = new AiRoutes(store, clock)
  const images = new Images(store, objects, clock)
  const calendar = (options.calendar ?? noCalendarService)(store)
  const api = new ApiServer(store, accounts, images, ai, calendar)
  const sync = new SyncService(store, accounts)
  const faults = new Faults()
  const listening: Listening[] = []
  async function stop() {
    sync.stop()
    images.stop()
    await Promise.all(listening.map(server => server.stop()))
    await calendar.stop()
    store.close()
  }

  const backEnd = (call: Call) => {
    const browsing = call.path === '/auth/v1/authorize'
    if (!browsing && call.headers.apikey !== publishableKey) {
      throw new Refused(401, { message: 'Invalid API key', hint: 'Double check your API key.' })
    }
    if (call.path.startsWith('/auth/v1/')) return signIn.handle(call, listening[0]!.origin)
    if (call.path.startsWith('/rest/v1/')) return databaseApi(store, accounts, call)
    if (call.path.startsWith('/storage/v1/')) return objects.handle(call)
    throw new Refused(404, { message: 'no Route matched with those values' })
  }
  const knows = ({ authorization }: IncomingHttpHeaders) =>
    isClaims(readToken(bearer(authorization), store.secret))
  const services = [backEnd, (call: Call) => sync.handle(call), (call: Call) => api.handle(call)]
  try {
    for (const [index, service] of services.entries()) {
      const ownPort = identity?.ports[index] ?? (port && port + index)
      listening.push(await listen(service, { port: ownPort, faults, knows }))
    }
  } catch (error) {
    await stop()
    throw error
  }
  const [url, powersyncUrl, apiUrl] = listening.map(server => server.origin) as [string, string, string]
  return new Cloud({ url, publishableKey, powersyncUrl, apiUrl }, stop, {
    store,
    accounts,
    objects,
    signIn,
    faults,
    clock,
    ai,
    images,
  })
}

export interface CloudConfig {
  url: string
  publishableKey: string
  powersyncUrl: string
  apiUrl: string
}

interface Services {
  store: Store
  accounts: Accounts
  objects: Objects
  signIn: SignIn
  faults: Faults
  clock: ServerClock
  ai: AiRoutes
  images: Images
}

/** A running cloud: its addresses, and what a test can change without the app. */
export class Cloud {
  readonly config: CloudConfig
  readonly stop: () => Promise<void>
  readonly faults: Faults
  readonly objects: Objects
  readonly #store: Store
  readonly #accounts: Accounts
  readonly #signIn: SignIn
  readonly #clock: ServerClock
  readonly #ai: AiRoutes
  readonly #images: Images

  constructor(config: CloudConfig, stop: () => Promise<void>, services: Services) {
    this.config = config
    this.stop = stop
    this.faults = services.faults
    this.objects = services.objects
    this.#store = services.store
    this.#accounts = services.accounts
    this.#signIn = services.signIn
    this.#clock = services.clock
    this.#ai = services.ai
    this.#images = services.images
  }

  get identity(): CloudIdentity {
    const { url, powersyncUrl, apiUrl, publishableKey } = this.config
    return { ports: [url, powersyncUrl, apiUrl].map(origin => Number(new URL(origin).port)), publishableKey }
  }

  /** The configuration as environment variables for the app. */
  get environment(): Record<string, string> {
    return {
      ORVANEL_SUPABASE_URL: this.config.url,
      ORVANEL_SUPABASE_PUBLISHABLE_KEY: this.config.publishableKey,
      ORVANEL_POWERSYNC_URL: this.config.powersyncUrl,
      ORVANEL_API_URL: this.config.apiUrl,
      ...withoutProxy(),
    }
  }

  /** The lifetime in seconds of access tokens issued from now on. */
  set tokenLifetime(seconds: number) {
    this.#accounts.tokenLifetime = seconds
  }

  /** The account of an e-mail address, created if there is none. */
  account(email: string, name = ''): Account {
    return this.#accounts.signUp(email, name)
  }

  /** A new session of the account, as a device gets it by signing in. */
  session(email: string) {
    return this.#signIn.start(this.account(email).id, this.config.url)
  }

  accessToken(email: string): string {
    return this.session(email).access_token
  }

  /** Signs in like a user in the browser: opens the authorization address and chooses an account. */
  async chooseAccount(address: string, email: string, name = ''): Promise<Response> {
    const answer = await fetch(address, {
      method: 'POST',
      body: new URLSearchParams({ email, name }),
      redirect: 'manual',
    })
    const back = answer.headers.get('location')
    if (!back) throw new Error(`The sign-in page answered ${answer.status}: ${await answer.text()}`)
    return fetch(back)
  }

  rows<Found = Row>(email: string, table: PlannerTable): Found[] {
    return this.#store.all<Found>(
      `SELECT * FROM ${checked(table)} WHERE user_id = ? ORDER BY id`,
      this.account(email).id,
    )
  }

  /** Inserts or changes a row as another device of the account would. */
  changeRow(email: string, table: PlannerTable, id: string, columns: Row) {
    this.changeRows(email, table, [{ ...columns, id }])
  }

  /** The same for many rows at once. */
  changeRows(email: string, table: PlannerTable, rows: (Row & { id: string })[]) {
    const owner = this.account(email).id
    this.#store.transaction(() => {
      for (const { id, ...columns } of rows) {
        const names = Object.keys(columns)
        const known = this.#store.get(
          `SELECT id FROM ${checked(table)} WHERE user_id = ? AND id = ?`,
          owner,
          id,
        )
        this.#store.run(
          known
            ? `UPDATE ${table} SET ${names.map(name => `${name} = ?`).join(', ')} WHERE user_id = ? AND id = ?`
            : `INSERT INTO ${table} (${[...names, 'user_id', 'id'].join(', ')}) VALUES (${names.map(() => '?, ').join('')}?, ?)`,
          ...Object.values(columns),
          owner,
          id,
        )
      }
    })
  }

  deleteRow(email: string, table: PlannerTable, id: string) {
    const owner = this.account(email).id
    this.#store.transaction(() =>
      this.#store.run(`DELETE FROM ${checked(table)} WHERE user_id = ? AND id = ?`, owner, id),
    )
  }

  /** Moves the API server's clock forward. */
  passTime(ms: number) {
    this.#clock.pass(ms)
  }

  /** Sets this month's AI credits. */
  setCredits(email: string, credits: { limit?: number; used?: number }) {
    this.#ai.setCredits(this.account(email).id, credits)
  }

  /** The AI requests that the account has paid for, oldest first. */
  charges(email: string) {
    return this.#ai.charges(this.account(email).id)
  }

  /** Withdraws an AI feature, turns it off or changes its price; omitted settings get their initial value. */
  setFeature(path: AiFeature, settings: Partial<FeatureSettings>) {
    this.#ai.setFeature(path, settings)
  }

  /** Backgrounds stay pending until the returned function is called; given an error text, they fail. */
  holdBackgrounds() {
    return this.#ai.holdBackgrounds()
  }

  /** The account's picture storage, in bytes. */
  setImageQuota(email: string, limits: { quota?: number; reserved?: number }) {
    this.#images.setQuota(this.account(email).id, limits)
  }

  closeAccount(email: string) {
    this.#accounts.close(this.account(email).id)
  }

  /** Makes access tokens issued so far count as expired; devices may refresh them. */
  expireTokens(email: string) {
    this.#accounts.expireTokens(this.account(email).id)
  }

  /** Refuses every device's next refresh, so that the user has to sign in again. */
  endSessions(email: string) {
    this.#accounts.endSessions(this.account(email).id)
  }
}

function checked(table: PlannerTable): PlannerTable {
  if (!PLANNER_TABLES.includes(table)) throw new Error(`No shared table ${table}`)
  return table
}
