import { randomUUID } from 'node:crypto'
import { refusal } from '#shared/language/refusal.ts'
import type { ScheduleAccount } from '#shared/records/calendar.ts'
import { fieldsOf, isText, parseJson } from '#shared/records/reading.ts'
import type { GoogleAccess } from '../google/addresses.ts'
import { GoogleAuth, type TokenStore } from '../google/auth.ts'
import { authorizeViaLoopback } from '../google/loopback.ts'
import {
  ACCOUNT_SCOPES,
  EVENTS_SCOPE,
  type GoogleClient,
  type GoogleOAuthConfig,
  googleClient,
  type TokenResponse,
} from '../google/oauth.ts'
import type { KeyValueStore } from '../google/types.ts'
import { GoogleScheduleClient } from './client.ts'
import { additionalIdentity, type GoogleIdentity } from './identity.ts'
import { accountId } from './reference.ts'

const KV_ACCOUNTS = 'google.scheduleAccounts'

export interface ScheduleAccountRecord extends GoogleIdentity {
  id: string
  /** New at every connection. */
  grantVersion: string
}

export interface CalendarAccountsDeps {
  kv: Pick<KeyValueStore, 'get' | 'set'>
  transaction<Result>(work: () => Promise<Result>): Promise<Result>
  tokenStore(id: string): TokenStore
  /** `verify` asks Google for the address again. */
  primary(verify: boolean): Promise<ScheduleAccount>
  google: GoogleAccess
  /** The OAuth client; by default that of the environment. */
  client?(): GoogleClient | null
}

/** A connection that waits for its consent, with the id and version that its account will get. */
export interface PendingAccount {
  id: string
  grantVersion: string
  config: GoogleOAuthConfig
  primaryEmail: string
  /** The record that is being reconnected. */
  previous?: ScheduleAccountRecord
}

/** The Google accounts connected in addition to the primary one, for the calendar screen only. */
export class LocalCalendarAccounts {
  private readonly deps: CalendarAccountsDeps
  private readonly auths = new Map<string, GoogleAuth>()
  private connecting = false

  constructor(deps: CalendarAccountsDeps) {
    this.deps = deps
  }

  config(): GoogleOAuthConfig {
    const client = (this.deps.client ?? googleClient)()
    if (!client) throw refusal('checkTheGoogleOAuthSettings')
    return { ...client, scopes: ACCOUNT_SCOPES, selectAccount: true }
  }

  async records(): Promise<ScheduleAccountRecord[]> {
    const rows = parseJson((await this.deps.kv.get(KV_ACCOUNTS)) ?? '[]')
    if (!Array.isArray(rows)) throw unreadable()
    return rows.map(readRecord)
  }

  auth(id: string): GoogleAuth {
    const { tokenStore, google } = this.deps
    const auth = this.auths.get(accountId(id)) ?? new GoogleAuth(this.config(), tokenStore(id), google.fetch)
    this.auths.set(id, auth)
    return auth
  }

  async accounts(): Promise<ScheduleAccount[]> {
    const primary = await this.deps.primary(false)
    return [primary, ...(await this.records()).map(record => this.accountOf(record))]
  }

  async client(id: string): Promise<GoogleScheduleClient> {
    await this.record(id)
    const auth = this.auth(id)
    if (!auth.hasScope(EVENTS_SCOPE)) throw refusal('reconnectThisGoogleAccount')
    return new GoogleScheduleClient({ auth, kv: this.deps.kv, fetch: this.deps.google.fetch })
  }

  /** Asks for consent in the browser: for a new account, or again for the account with this `id`. */
  async connect(id?: string, signal?: AbortSignal): Promise<ScheduleAccount> {
    signal?.throwIfAborted()
    if (this.connecting) throw refusal('finishConnectingTheGoogleAccountFirst')
    this.connecting = true
    try {
      const pending = await this.prepare(id)
      const tokens = await authorizeViaLoopback(pending.config, this.deps.google, { signal })
      return await this.adopt(pending, tokens, signal)
    } finally {
      this.connecting = false
    }
  }

  /** The part of `connect` before the consent. */
  async prepare(id?: string): Promise<PendingAccount> {
    const previous = id === undefined ? undefined : await this.record(id)
    // Fails before the consent if the list of accounts can't be read.
    if (!previous) await this.records()
    const { email: primaryEmail } = await this.deps.primary(!previous)
    if (!primaryEmail) throw refusal('connectAndVerifyTheAccountUsedForRecordsAnd')
    const config = { ...this.config(), loginHint: previous?.email }
    return { id: id ?? randomUUID(), grantVersion: randomUUID(), config, primaryEmail, previous }
  }

  /** The part of `connect` after the consent. A failure leaves the records and the stored grants as they were. */
  async adopt(
    pending: PendingAccount,
    tokens: TokenResponse,
    signal?: AbortSignal,
  ): Promise<ScheduleAccount> {
    const { id, grantVersion, previous } = pending
    const { subject, email } = await additionalIdentity(tokens, this.deps.google.fetch)
    if (email === pending.primaryEmail.toLowerCase())
      throw refusal('thisAccountIsAlreadyConnectedForRecordsAndPlans')
    if (previous && previous.subject !== subject) throw refusal('reconnectUsingTheSelectedGoogleAccount')

    const record = { id, subject, email, grantVersion }
    let undoGrant = () => {}
    try {
      await this.deps.transaction(async () => {
        // Read again, since the consent may have taken minutes.
        const records = await this.records()
        if (records.find(other => other.id === id)?.grantVersion !== previous?.grantVersion) {
          throw refusal('thisGoogleConnectionWasChangedOrDisconnected')
        }
        const others = records.filter(other => other.id !== id)
        if (others.some(other => other.subject === subject))
          throw refusal('thisGoogleAccountIsAlreadyConnected')
        signal?.throwIfAborted()
        undoGrant = this.replaceGrant(id, tokens)
        await this.write([...others, record])
      })
    } catch (error) {
      undoGrant()
      throw error
    }
    return this.accountOf(record)
  }

  async remove(id: string): Promise<void> {
    await this.deps.transaction(async () => {
      const records = await this.records()
      const others = records.filter(record => record.id !== id)
      accountId(id)
      if (others.length === records.length) throw refusal('onlyAdditionalGoogleAccountsCanBeDisconnectedHere')
      await this.write(others)
    })
    // After the commit: a deleted file can't be rolled back.
    this.dropGrant(id)
  }

  private async record(id: string): Promise<ScheduleAccountRecord> {
    const record = (await this.records()).find(record => record.id === id)
    if (!record) throw refusal('thisGoogleAccountIsNotConnected')
    return record
  }

  private accountOf({ id, email, grantVersion }: ScheduleAccountRecord): ScheduleAccount {
    const auth = this.auth(id)
    const eventsAccess = auth.hasScope(EVENTS_SCOPE)
    return { id, email, primary: false, connected: auth.isConnected(), eventsAccess, grantVersion }
  }

  private write(records: ScheduleAccountRecord[]): Promise<void> {
    return this.deps.kv.set(KV_ACCOUNTS, JSON.stringify(records))
  }

  /** Answers a function that restores the former grant. */
  private replaceGrant(id: string, tokens: TokenResponse): () => void {
    const store = this.deps.tokenStore(id)
    const former = store.load()
    this.auth(id).adoptTokens(tokens)
    return () => {
      this.dropGrant(id)
      if (former) store.save(former)
    }
  }

  private dropGrant(id: string): void {
    const auth = this.auths.get(id)
    if (auth) auth.disconnect()
    else this.deps.tokenStore(id).clear()
    this.auths.delete(id)
  }
}

const unreadable = () => refusal('couldNotReadTheGoogleConnectionInformationExistingData')

function readRecord(row: unknown): ScheduleAccountRecord {
  if (!row) throw unreadable()
  const { id: storedId, subject, email, grantVersion } = fieldsOf(row)
  const id = accountId(storedId)
  if (id === 'primary' || !isText(subject) || !isText(email) || !isText(grantVersion)) throw unreadable()
  return { id, subject, email, grantVersion }
}
