import { randomUUID } from 'node:crypto'
import type { Fetch, GoogleAccess } from '#main/calendar/google/addresses.ts'
import { KV_CALENDAR_ID, KV_PLAN_CALENDAR_ID } from '#main/calendar/google/app-calendar.ts'
import { RECONNECT_NEEDED } from '#main/calendar/google/auth.ts'
import { GoogleHttp } from '#main/calendar/google/http.ts'
import { authorizeViaLoopback } from '#main/calendar/google/loopback.ts'
import type { GoogleClient } from '#main/calendar/google/oauth.ts'
import { SwitchableCalendarClient } from '#main/calendar/ledger/calendar-client.ts'
import { CalendarManager, PRIMARY_EMAIL_KEY, primaryEmail } from '#main/calendar/manager.ts'
import { type PlanRuleSpec, SwitchablePlanClient } from '#main/calendar/plan/plan-client.ts'
import { AccountSchedule } from '#main/calendar/schedule/account-schedule.ts'
import { LocalCalendarAccounts } from '#main/calendar/schedule/local-accounts.ts'
import type {
  CalendarIds,
  CalendarMapping,
  ServerCalendarStatus,
} from '#main/calendar/server/remote-calendar.ts'
import { errorMessage } from '#shared/error-message.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import { Refused } from '../cloud/http.ts'
import type { Store } from '../cloud/store.ts'
import { Consents } from './consents.ts'
import { Outbox } from './outbox.ts'
import { Settings } from './settings.ts'
import { Writer } from './writer.ts'

export interface AccountCalendarDeps {
  store: Store
  client: GoogleClient
  fetch: Fetch
}

/** The data that a device sends to move its calendars. */
export interface Handover extends CalendarIds {
  legacyAccessToken: string
}

/**
 * One Orvanel account's calendar on the server: the app's own clients with the server's grants, and the move
 * to the server.
 */
export class AccountCalendar {
  readonly plan = new SwitchablePlanClient()
  readonly accounts: LocalCalendarAccounts
  readonly schedule: AccountSchedule
  readonly writer: Writer
  readonly #manager: CalendarManager
  readonly #google: GoogleAccess
  readonly #settings: Settings
  readonly #outbox: Outbox
  readonly #consents = new Consents()
  readonly #queue = new SerialQueue()
  readonly #stopped = new AbortController()
  /** Once true, the device may have stopped its own work, and cancelling the consent no longer undoes the move. */
  #isHandedOver = false

  constructor(userId: string, { store, client, fetch }: AccountCalendarDeps) {
    const owner = { userId, google: client.clientId }
    const settings = new Settings(store, owner)
    const { kv } = settings
    const google: GoogleAccess = {
      fetch: (address, init) =>
        fetch(address, {
          ...init,
          signal: AbortSignal.any([this.#stopped.signal, init?.signal ?? []].flat()),
        }),
      openUrl: this.#consents.openUrl,
    }
    const manager = new CalendarManager({
      client: () => client,
      google,
      store: settings.tokenStore('primary'),
      kv,
      ledger: new SwitchableCalendarClient(),
      plan: this.plan,
      timeZone: () => this.#timeZone,
      onConnected() {},
    })
    this.accounts = new LocalCalendarAccounts({
      client: () => client,
      google,
      kv,
      transaction: work => this.#queue.run(work),
      tokenStore: id => settings.tokenStore(id),
      primary: verify => manager.account(verify),
    })
    this.schedule = new AccountSchedule(id =>
      id === 'primary' ? manager.schedule() : this.accounts.client(id),
    )
    this.#manager = manager
    this.#google = google
    this.#settings = settings
    this.#outbox = new Outbox(store, owner)
    this.writer = new Writer({ outbox: this.#outbox, clients: () => manager.googleClients() })
    manager.init()
  }

  get isEnabled(): boolean {
    return this.#outbox.isOpen
  }

  status(): ServerCalendarStatus {
    const enabled = this.isEnabled
    const { state, eventsAccess } = this.#manager.status()
    return {
      enabled,
      state: state === 'connected' && !enabled ? 'prepared' : state,
      pending: this.#outbox.pendingCount(),
      eventsAccess,
      timeZone: this.#settings.read('timeZone') ?? undefined,
      grantVersion: this.#settings.read('grantVersion') ?? undefined,
      lastError: this.#consents.lastError,
    }
  }

  /** A device has changed its time zone: from now on, events are written in the new one. */
  followZone(timeZone: string) {
    this.#settings.write('timeZone', timeZone)
  }

  /**
   * Begins a consent for the primary account and answers its address. The first one must be for the device's
   * Google account.
   */
  connect(timeZone: string, eventsAccess: boolean, handover?: Handover): Promise<string> {
    const manager = this.#manager
    return this.#consents.begin(async signal => {
      if (!this.isEnabled) {
        if (!handover || this.#hasGrant)
          throw conflict('The move needs a handover, and is prepared only once')
        this.#settings.write(PRIMARY_EMAIL_KEY, await this.#emailOf(handover))
        this.#settings.write(KV_CALENDAR_ID, handover.ledgerId)
        this.#settings.write(KV_PLAN_CALENDAR_ID, handover.planId)
      }
      await manager.connect(eventsAccess, signal).catch(error => {
        // The stored grant turned out to be revoked, and has now been deleted.
        if (errorMessage(error) !== RECONNECT_NEEDED) throw error
        return manager.connect(eventsAccess, signal)
      })
      this.#settings.write('timeZone', timeZone)
      this.#settings.write('grantVersion', randomUUID())
      this.writer.wake()
    })
  }

  async connectAccount(id?: string) {
    const pending = await this.accounts.prepare(id)
    const url = await this.#consents.begin(async signal => {
      const tokens = await authorizeViaLoopback(pending.config, this.#google, { signal })
      await this.accounts.adopt(pending, tokens, signal)
    })
    return { url, id: pending.id, grantVersion: pending.grantVersion }
  }

  /**
   * Also deletes the grant of a first consent that was given just before the cancellation: devices would
   * otherwise stay paused.
   */
  async cancelConnect(state: unknown) {
    const isLatest = await this.#consents.cancel(state)
    if (isLatest && !this.isEnabled && !this.#isHandedOver) this.#manager.dropGrant()
  }

  async prepareActivation(events: CalendarMapping[], handover: Handover) {
    const email = await this.#emailOf(handover)
    if (email !== this.#settings.read(PRIMARY_EMAIL_KEY))
      throw new Refused(403, { error: 'Another Google account' })
    if (this.isEnabled) return
    if (!this.#hasGrant) throw conflict('No consent has been given')
    // The device may have created its calendars while the consent page was open.
    if (handover.ledgerId) this.#settings.write(KV_CALENDAR_ID, handover.ledgerId)
    if (handover.planId) this.#settings.write(KV_PLAN_CALENDAR_ID, handover.planId)
    this.#manager.installClient()
    this.#outbox.takeOver(events)
    this.#isHandedOver = true
  }

  /** Makes the server write the account's calendar; after a restart, continues its work. */
  activate() {
    if (!this.isEnabled && !this.#hasGrant) throw conflict('No consent has been given')
    this.#outbox.open()
    this.writer.wake()
  }

  /** Repeating a request answers the rule that it created the first time. */
  createRule(requestId: string, spec: PlanRuleSpec): Promise<string> {
    const key = `rule.${requestId}`
    return this.#queue.run(async () => {
      const id = this.#settings.read(key) ?? (await this.plan.createRule(spec))
      this.#settings.write(key, id)
      return id
    })
  }

  async stop() {
    this.#stopped.abort()
    await Promise.all([this.writer.stop(), this.#consents.stop()])
  }

  get #hasGrant(): boolean {
    return this.#manager.status().state === 'connected'
  }

  get #timeZone(): string {
    return this.#settings.read('timeZone') ?? 'UTC'
  }

  /** The Google account whose grant the device holds. */
  async #emailOf({ legacyAccessToken }: Handover): Promise<string> {
    const email = await primaryEmail(
      new GoogleHttp({ accessToken: async () => legacyAccessToken }, this.#google.fetch),
    )
    if (!email) throw new Refused(403, { error: 'The token names no Google account' })
    return email
  }
}

const conflict = (error: string) => new Refused(409, { error })
