import { createHash, createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto'
import type { WebSocket } from 'ws'
import type { SqliteKvRepo } from '#main/database/kv.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { ActivityContent } from '#shared/records/activity.ts'
import { activityContent, activityUrl, excludedSite, isWeb } from './activity-input.ts'
import type { NativeActivityReader } from './native-reader.ts'

const PAIRS_KEY = 'activity-browser-credentials'
const MAX_PAIRS = 10
const CODE_MS = 300_000
const CHALLENGE_MS = 10_000
const READ_MS = 750
const READ_CONTENT_MS = 2_000

const UNREADABLE = refusalText('browserPairingsUnreadable')
const NOT_PAIRED = refusalText('browserNotPaired')

/** A browser extension that is allowed to report the tab in front. */
export interface BrowserPair {
  extensionId: string
  token: string
  /** The browser that was in front when it was paired, as the activity probe names it. */
  appId: string
}

export interface BrowserTab {
  windowId: string
  title: string | null
  url: string | null
  content?: ActivityContent
}

/** The field `activity` contains the kind of message. All other fields are unchecked. */
type ActivityBridgeMessage = Record<string, unknown>

/** The tab in front as an extension reports it: unchecked, and any field may be missing. */
type TabSample = Partial<
  Record<
    | 'instance'
    | 'windowId'
    | 'tabId'
    | 'private'
    | 'focused'
    | 'url'
    | 'addressUnavailable'
    | 'title'
    | 'content',
    unknown
  >
>

/** The part of the browser bridge that activity recording uses. */
export interface ActivityLink {
  onActivity: ((origin: string, connection: WebSocket, message: ActivityBridgeMessage) => void) | null
  onClosed: ((connection: WebSocket) => void) | null
}

export interface ActivityBrowsersDeps {
  bridge: ActivityLink
  kv: SqliteKvRepo
  reader: Pick<NativeActivityReader, 'read' | 'stop'>
  /** Encrypt and decrypt the stored pairings with the operating system's key store. */
  seal(text: string): string
  unseal(text: string): string
  /** Whether recording is allowed at this moment. */
  allowed(): boolean
  changed(): void
}

interface TabRead {
  id: string
  excludedSites: readonly string[]
  contentOrigins: readonly string[]
  answer(tab: BrowserTab | null): void
}

/**
 * The browser extensions that the user paired with this profile. An extension gets a key when the user enters
 * a code in it. It has to prove that it has this key before it is asked for the tab in front.
 */
export class ActivityBrowsers {
  private readonly deps: ActivityBrowsersDeps
  private pairs: BrowserPair[] = []
  private readonly peers = new Map<WebSocket, BrowserPair>()
  private readonly challenges = new Map<WebSocket, { pair: BrowserPair; nonce: string; until: number }>()
  private readonly reads = new Map<WebSocket, TabRead>()
  private code: { value: string; until: number } | null = null
  private saving: Promise<void> = Promise.resolve()
  /** Incremented by every stop, so that a running pairing notices it. */
  private epoch = 0
  private unreadable = false

  constructor(deps: ActivityBrowsersDeps) {
    this.deps = deps
  }

  async init(): Promise<void> {
    const { bridge, kv, unseal } = this.deps
    const sealed = await kv.get(PAIRS_KEY)
    try {
      if (sealed !== null) this.pairs = readPairs(JSON.parse(unseal(sealed)))
    } catch {
      this.unreadable = true
    }
    bridge.onActivity = (origin, connection, message) => {
      this.receive(origin, connection, message).catch(() =>
        send(connection, { activity: 'error', message: NOT_PAIRED }),
      )
    }
    bridge.onClosed = connection => this.forget(connection)
  }

  count(): number {
    return this.pairs.length
  }

  /** The reason why no browser is paired although some were. */
  problem(): string | null {
    return this.unreadable ? UNREADABLE : null
  }

  /** Creates a code that pairs one extension within five minutes. */
  pairCode(): string {
    if (this.unreadable) throw refusal('browserPairingsUnreadable')
    const value = randomBytes(24).toString('base64url')
    this.code = { value, until: Date.now() + CODE_MS }
    return value
  }

  /** Removes every pairing. */
  async revoke(): Promise<void> {
    this.stop()
    this.pairs = []
    this.peers.clear()
    this.challenges.clear()
    await this.saving.catch(() => {})
    await this.deps.kv.del(PAIRS_KEY)
    this.unreadable = false
    this.deps.changed()
  }

  /** Ends all connections and running requests. */
  stop(): void {
    this.epoch += 1
    this.code = null
    this.deps.reader.stop()
    for (const connection of [...this.reads.keys(), ...this.peers.keys()]) {
      send(connection, { activity: 'state', collecting: false })
      this.answer(connection, null)
    }
  }

  /** The tab in front in the given browser; null unless exactly one of its profiles reports one. */
  async read(
    appId: string,
    excludedSites: readonly string[],
    contentOrigins: readonly string[] = [],
  ): Promise<BrowserTab | null> {
    const connections = [...this.peers].filter(
      ([connection, pair]) => pair.appId === appId && isOpen(connection),
    )
    const tabs = await Promise.all(
      connections.map(([connection]) => this.readTab(connection, excludedSites, contentOrigins)),
    )
    const [tab, ...others] = tabs.filter(tab => tab !== null)
    return tab && others.length === 0 ? tab : null
  }

  private readTab(
    connection: WebSocket,
    excludedSites: readonly string[],
    contentOrigins: readonly string[],
  ): Promise<BrowserTab | null> {
    this.answer(connection, null)
    return new Promise(resolve => {
      const id = randomUUID()
      const patience = contentOrigins.length > 0 ? READ_CONTENT_MS : READ_MS
      const timer = setTimeout(() => this.answer(connection, null), patience)
      const answer = (tab: BrowserTab | null) => {
        clearTimeout(timer)
        resolve(tab)
      }
      this.reads.set(connection, { id, excludedSites, contentOrigins, answer })
      send(connection, { activity: 'read', id, excludedSites, contentOrigins })
    })
  }

  private answer(connection: WebSocket, tab: BrowserTab | null): void {
    const read = this.reads.get(connection)
    this.reads.delete(connection)
    read?.answer(tab)
  }

  private async receive(
    origin: string,
    connection: WebSocket,
    message: ActivityBridgeMessage,
  ): Promise<void> {
    const extensionId = /^chrome-extension:\/\/([a-p]{32})\/?$/.exec(origin)?.[1]
    if (!extensionId || !this.deps.allowed()) return
    if (message.activity === 'pair') await this.pair(extensionId, connection, message)
    else if (message.activity === 'hello') this.challenge(extensionId, connection, message)
    else if (message.activity === 'auth') this.authenticate(connection, message)
    else if (message.activity === 'sample') this.takeSample(extensionId, connection, message)
  }

  private async pair(
    extensionId: string,
    connection: WebSocket,
    { nonce, proof }: ActivityBridgeMessage,
  ): Promise<void> {
    const { allowed, changed, kv, reader, seal } = this.deps
    const { code, epoch } = this
    if (!code || Date.now() >= code.until || !isNonce(nonce) || this.pairs.length >= MAX_PAIRS) {
      throw refusal('browserNotPaired')
    }
    if (!matches(proof, prove(code.value, 'pair', nonce))) throw refusal('browserNotPaired')
    this.code = null

    // The user has just entered the code, so the browser in front is the one to pair.
    const front = await reader.read([], true)
    reader.stop()
    if (!front || front === 'locked' || !front.browser || epoch !== this.epoch || !allowed()) {
      throw refusal('browserNotPaired')
    }
    const pair = { extensionId, token: randomBytes(32).toString('base64url'), appId: front.appId }
    const pairs = [...this.pairs, pair]
    this.saving = kv.set(PAIRS_KEY, seal(JSON.stringify(pairs)))
    await this.saving
    if (epoch !== this.epoch || !allowed()) return
    this.pairs = pairs
    if (isOpen(connection)) this.peers.set(connection, pair)
    const { token } = pair
    send(connection, { activity: 'paired', token, nonce, proof: prove(code.value, 'paired', nonce, token) })
    changed()
  }

  private challenge(
    extensionId: string,
    connection: WebSocket,
    { credentialId, nonce }: ActivityBridgeMessage,
  ): void {
    const pair = this.pairs.find(
      pair => pair.extensionId === extensionId && credentialOf(pair.token) === credentialId,
    )
    if (!pair || !isNonce(nonce)) {
      send(connection, { activity: 'state', paired: false, collecting: false })
      return
    }
    this.challenges.set(connection, { pair, nonce, until: Date.now() + CHALLENGE_MS })
    send(connection, { activity: 'challenge', nonce, proof: prove(pair.token, 'challenge', nonce) })
  }

  private authenticate(connection: WebSocket, { nonce, proof }: ActivityBridgeMessage): void {
    const challenge = this.challenges.get(connection)
    this.challenges.delete(connection)
    if (!challenge || Date.now() >= challenge.until || nonce !== challenge.nonce) return
    const { pair } = challenge
    if (!matches(proof, prove(pair.token, 'auth', challenge.nonce))) return
    for (const [other, { token }] of this.peers) {
      if (other === connection || token !== pair.token) continue
      this.peers.delete(other)
      this.answer(other, null)
    }
    this.peers.set(connection, pair)
    send(connection, { activity: 'state', paired: true, collecting: false })
  }

  private takeSample(
    extensionId: string,
    connection: WebSocket,
    { id, sample }: ActivityBridgeMessage,
  ): void {
    const read = this.reads.get(connection)
    if (this.peers.get(connection)?.extensionId !== extensionId || !read || read.id !== id) return
    this.answer(connection, readSample(sample, read))
  }

  private forget(connection: WebSocket): void {
    this.peers.delete(connection)
    this.challenges.delete(connection)
    this.answer(connection, null)
  }
}

/** Only a focused page of an ordinary window counts, and none of an excluded site. */
function readSample(sample: unknown, read: TabRead): BrowserTab | null {
  const tab: TabSample = typeof sample === 'object' && sample !== null ? sample : {}
  const { instance, windowId, tabId, title } = tab
  if (tab.private !== false || tab.focused !== true) return null
  if (typeof tab.url !== 'string' || tab.url.length > 4096 || !URL.canParse(tab.url)) return null
  const url = new URL(tab.url)
  if (!isWeb(url) || excludedSite(url.hostname, read.excludedSites)) return null
  if (typeof instance !== 'string' || !/^[\w-]{36}$/.test(instance)) return null
  if (!Number.isSafeInteger(windowId) || !Number.isSafeInteger(tabId)) return null
  return {
    windowId: `${instance}:${windowId}:${tabId}`,
    title: typeof title === 'string' ? title.slice(0, 1024) : null,
    url: tab.addressUnavailable === true ? null : activityUrl(tab.url),
    ...(read.contentOrigins.includes(url.origin) && { content: activityContent(tab.content) }),
  }
}

function readPairs(value: unknown): BrowserPair[] {
  const isPair = (pair: Partial<BrowserPair> | null) =>
    /^[a-p]{32}$/.test(String(pair?.extensionId)) &&
    /^[\w-]{43}$/.test(String(pair?.token)) &&
    typeof pair?.appId === 'string'
  if (!Array.isArray(value) || value.length > MAX_PAIRS || !value.every(isPair))
    throw refusal('browserPairingsUnreadable')
  return value
}

/** Each step uses its own label, so that a proof is valid for one step only. The extension uses the same labels. */
const prove = (key: string, step: 'pair' | 'paired' | 'challenge' | 'auth', ...parts: string[]): string =>
  createHmac('sha256', key)
    .update([`orvanel-activity-${step}`, ...parts].join('\n'))
    .digest('hex')

const matches = (proof: unknown, expected: string): boolean =>
  typeof proof === 'string' &&
  /^[0-9a-f]{64}$/.test(proof) &&
  timingSafeEqual(Buffer.from(proof), Buffer.from(expected))

const credentialOf = (token: string): string => createHash('sha256').update(token).digest('hex')

const isNonce = (nonce: unknown): nonce is string => typeof nonce === 'string' && nonce.length === 36

const isOpen = (connection: WebSocket): boolean => connection.readyState === connection.OPEN

function send(connection: WebSocket, message: ActivityBridgeMessage): void {
  if (isOpen(connection)) connection.send(JSON.stringify(message))
}
