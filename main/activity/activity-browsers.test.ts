import { createHash, createHmac } from 'node:crypto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { WebSocket } from 'ws'
import { SqliteKvRepo } from '#main/database/kv.ts'
import type { Queryable } from '#main/database/queryable.ts'
import { openTestDatabase } from '#main/database/testing.ts'
import { ActivityBrowsers, type ActivityLink } from './activity-browsers.ts'
import type { ActivityHelperAnswer } from './native-reader.ts'

const ID = 'abcdefghijklmnopabcdefghijklmnop'
const NONCE = '0123456789-0123456789-0123456789-012'
const NOT_PAIRED = { activity: 'error', message: expect.stringContaining('연결하지 못했습니다') }

let db: Queryable
let link: ActivityLink
let browsers: ActivityBrowsers
let front: Partial<ActivityHelperAnswer> | 'locked' | null
let allowed: boolean
beforeEach(async () => {
  db = await openTestDatabase()
  front = { appId: 'com.example.browser', browser: true }
  allowed = true
  browsers = await open()
})
afterEach(() => {
  vi.useRealTimers()
})

async function open(): Promise<ActivityBrowsers> {
  link = { onActivity: null, onClosed: null }
  const opened = new ActivityBrowsers({
    bridge: link,
    kv: new SqliteKvRepo(db),
    reader: { read: async () => front as ActivityHelperAnswer, stop() {} },
    seal: text => Buffer.from(text).toString('base64'),
    unseal: text => Buffer.from(text, 'base64').toString(),
    allowed: () => allowed,
    changed() {},
  })
  await opened.init()
  return opened
}

const hmac = (key: string, step: string, ...parts: string[]) =>
  createHmac('sha256', key)
    .update([`orvanel-activity-${step}`, ...parts].join('\n'))
    .digest('hex')

/** A browser profile with the extension in it. */
class Extension {
  readonly OPEN = 1
  readyState = 1
  token = ''
  tab: Record<string, unknown> | null = null
  private readonly inbox: Record<string, unknown>[] = []

  send(text: string) {
    const message = JSON.parse(text)
    if (message.activity !== 'read') this.inbox.push(message)
    else if (this.tab) this.say({ activity: 'sample', id: message.id, sample: this.tab })
  }
  say(message: Record<string, unknown>, origin = `chrome-extension://${ID}`) {
    link.onActivity?.(origin, this as unknown as WebSocket, message)
  }
  /** The next message to the extension, or nothing if none comes. */
  async hears() {
    for (let turn = 0; turn < 20 && this.inbox.length === 0; turn++) await new Promise(setImmediate)
    return this.inbox.shift()
  }
  async pair(code: string) {
    this.say({ activity: 'pair', nonce: NONCE, proof: hmac(code, 'pair', NONCE) })
    const answer = await this.hears()
    this.token = String(answer?.token ?? '')
    return answer
  }
  async hello(token = this.token) {
    const credentialId = createHash('sha256').update(token).digest('hex')
    this.say({ activity: 'hello', credentialId, nonce: NONCE })
    return this.hears()
  }
  async auth(proof = hmac(this.token, 'auth', NONCE)) {
    this.say({ activity: 'auth', nonce: NONCE, proof })
    return this.hears()
  }
}

const page = (change: object = {}) => ({
  ...{ private: false, focused: true, url: 'https://example.com/a', title: 'A' },
  ...{ instance: NONCE, windowId: 1, tabId: 2, ...change },
})
const read = (excluded: string[] = [], origins: string[] = []) =>
  browsers.read('com.example.browser', excluded, origins)
const tab = { windowId: `${NONCE}:1:2`, title: 'A', url: 'https://example.com/a' }

test('a code pairs one extension, which can identify itself after a restart', async () => {
  const code = browsers.pairCode()
  const first = new Extension()
  const answer = await first.pair(code)
  expect(answer).toEqual({
    ...{ activity: 'paired', token: expect.stringMatching(/^[\w-]{43}$/), nonce: NONCE },
    proof: hmac(code, 'paired', NONCE, first.token),
  })
  expect(await new Extension().pair(code)).toEqual(NOT_PAIRED)
  expect(browsers.count()).toBe(1)

  browsers = await open()
  const second = Object.assign(new Extension(), { token: first.token, tab: page() })
  expect(await second.hello()).toEqual({
    ...{ activity: 'challenge', nonce: NONCE, proof: hmac(first.token, 'challenge', NONCE) },
  })
  expect(await read()).toBeNull()
  expect(await second.auth()).toEqual({ activity: 'state', paired: true, collecting: false })
  expect(await read()).toEqual(tab)
})

test('a code is refused when it has expired, was replaced or interrupted, or is entered while no browser is in front', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const old = browsers.pairCode()
  vi.advanceTimersByTime(300_000)
  expect(await new Extension().pair(old)).toEqual(NOT_PAIRED)

  const replaced = browsers.pairCode()
  const stopped = browsers.pairCode()
  expect(await new Extension().pair(replaced)).toEqual(NOT_PAIRED)
  browsers.stop()
  expect(await new Extension().pair(stopped)).toEqual(NOT_PAIRED)

  const used = browsers.pairCode()
  front = { appId: 'com.example.notes', browser: false }
  expect(await new Extension().pair(used)).toEqual(NOT_PAIRED)
  front = { appId: 'com.example.browser', browser: true }
  expect(await new Extension().pair(used)).toEqual(NOT_PAIRED)
  expect(await db.getAll('SELECT * FROM kv')).not.toContainEqual(
    expect.objectContaining({ key: 'activity-browser-credentials' }),
  )
})

test('ten extensions can be paired, and all are removed at once', async () => {
  const extension = new Extension()
  for (let count = 0; count < 10; count++) await extension.pair(browsers.pairCode())
  expect(await new Extension().pair(browsers.pairCode())).toEqual(NOT_PAIRED)
  await browsers.revoke()
  expect([browsers.count(), (await open()).count()]).toEqual([0, 0])
})

test('a connection is accepted only with the right proof, given in time', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const extension = new Extension()
  await extension.pair(browsers.pairCode())
  const { token } = extension
  const again = Object.assign(new Extension(), { token, tab: page() })
  expect(await again.hello('another')).toEqual({ activity: 'state', paired: false, collecting: false })
  await again.hello()
  expect(await again.auth(hmac(token, 'auth', NONCE).toUpperCase())).toBeUndefined()
  expect(await again.auth()).toBeUndefined()
  await again.hello()
  vi.advanceTimersByTime(10_000)
  expect(await again.auth()).toBeUndefined()
  await again.hello()
  expect(await again.auth()).toMatchObject({ paired: true })

  // A second connection with the same pairing replaces the first one.
  extension.tab = page({ title: 'first' })
  expect(await read()).toEqual(tab)
  again.readyState = 3
  expect(await read()).toBeNull()
})

test('unpaired connections are ignored, and so is every connection while nothing may be recorded', async () => {
  const extension = new Extension()
  const pair = { activity: 'pair', nonce: NONCE, proof: 'x' }
  extension.say(pair, 'https://example.com')
  extension.say(pair, 'chrome-extension://short')
  allowed = false
  extension.say(pair)
  expect(await extension.hears()).toBeUndefined()
})

test('a tab counts when exactly one ordinary window has it in front', async () => {
  const first = new Extension()
  const second = new Extension()
  for (const extension of [first, second]) await extension.pair(browsers.pairCode())
  first.tab = page()
  second.tab = page({ private: true })
  expect(await read()).toEqual(tab)
  expect(await browsers.read('com.example.other', [])).toBeNull()
  second.tab = page()
  expect(await read()).toBeNull()
  link.onClosed?.(second as unknown as WebSocket)
  expect(await read()).toEqual(tab)
  first.tab = null
  expect(await read()).toBeNull()
})

test.each<[object, object | null]>([
  [{ url: 'https://mail.bank.example/' }, null],
  [{ url: 'about:blank' }, null],
  [{ focused: false }, null],
  [{ instance: 'short' }, null],
  [{ tabId: 1.5 }, null],
  [{ url: 'https://example.com/a?token=1' }, { ...tab, url: null }],
  [{ addressUnavailable: true }, { ...tab, url: null }],
  [{ title: 7 }, { ...tab, title: null }],
])('a tab with %o is taken as %o', async (change, taken) => {
  const extension = new Extension()
  await extension.pair(browsers.pairCode())
  extension.tab = page(change)
  expect(await read(['bank.example'])).toEqual(taken)
})

test('text is accepted only from sites for which it was requested', async () => {
  const extension = new Extension()
  await extension.pair(browsers.pairCode())
  const content = { status: 'captured', body: 'text', selection: '', truncated: false }
  extension.tab = page({ content })
  expect(await read([], ['https://other.example'])).toEqual(tab)
  expect(await read([], ['https://example.com'])).toEqual({ ...tab, content })
})

test('unreadable pairings are reported until the user removes them', async () => {
  await db.execute("INSERT INTO kv (key, value) VALUES ('activity-browser-credentials', 'damaged')")
  browsers = await open()
  expect([browsers.count(), browsers.problem()]).toEqual([0, expect.stringContaining('읽지 못했습니다')])
  expect(() => browsers.pairCode()).toThrow('브라우저 연결 정보를 읽지 못했습니다')
  await browsers.revoke()
  expect(await new Extension().pair(browsers.pairCode())).toMatchObject({ activity: 'paired' })
})
