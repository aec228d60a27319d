import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { Resource } from '#shared/records/workspace.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { ChromeAgent } from './agent.ts'
import { BrowserBridge } from './bridge.ts'
import { chromeProfileOf, chromiumIdOf, readProfiles } from './profiles.ts'

const CHROME = 'com.google.Chrome'
const EDGE = 'com.microsoft.edgemac'
const app = (target: string, args?: string) => ({ id: target, kind: 'app', target, args }) as Resource
const profile = (label: string, edge = false) => ({ label, edge })

let bridge: BrowserBridge
let port: number
const extensions: Extension[] = []
beforeEach(async () => {
  bridge = new BrowserBridge(() => [{ dir: 'Default', name: 'Mina', browser: 'Chrome' }])
  port = (await bridge.listen([0]))!
})
afterEach(() => {
  for (const { socket } of extensions.splice(0)) socket.terminate()
  bridge.close()
})

/** A fake extension in one browser profile: it carries out its commands, and records them. */
class Extension {
  readonly heard: Record<string, unknown>[] = []
  readonly socket: WebSocket
  constructor(userAgent = 'Chrome/140', origin = `chrome-extension://${'a'.repeat(32)}`) {
    this.socket = new WebSocket(`ws://127.0.0.1:${port}`, { origin, headers: { 'user-agent': userAgent } })
    extensions.push(this)
    this.socket.on('message', data => {
      const message = JSON.parse(String(data))
      this.heard.push(message)
      if (message.do) this.say({ ack: message.id })
    })
  }
  say(message: object) {
    this.socket.send(JSON.stringify(message))
  }
  told(key: string) {
    return this.heard.filter(message => key in message).map(message => message[key])
  }
}

async function connect(hello: string, userAgent?: string) {
  const extension = new Extension(userAgent)
  await expect.poll(() => extension.heard).toHaveLength(1)
  extension.say({ hello, windows: 2, folded: 0 })
  await expect.poll(() => bridge.status().profiles.at(-1)?.windows).toBe(2)
  return extension
}

test('takes the first free port, and none when all are taken', async () => {
  const other = new BrowserBridge(() => [])
  const taken = createServer().listen(0, '127.0.0.1')
  await expect.poll(() => taken.listening).toBe(true)
  const { port: busy } = taken.address() as { port: number }
  expect(await other.listen([busy])).toBeNull()
  expect(await other.listen([busy, busy + 1, busy + 2])).toBeGreaterThan(busy)
  other.close()
  taken.close()
})

test('web pages are refused', async () => {
  const page = new Extension('Chrome/140', 'https://example.com')
  await new Promise(closed => page.socket.once('close', closed))
  expect(bridge.status().profiles).toEqual([])
})

test.each(['https://example.com', `chrome-extension://${'a'.repeat(32)}`])(
  'a message too large from %s ends its connection, not the app',
  async origin => {
    const { socket } = new Extension('Chrome/140', origin)
    socket.once('open', () => socket.send('a'.repeat(70_000)))
    await new Promise(closed => socket.once('close', closed))
    await connect('Work')
    await expect.poll(() => bridge.status().profiles).toMatchObject([{ label: 'Work' }])
  },
)

test('a session start minimises every profile except those of its vesk', async () => {
  const work = await connect('Work')
  const home = await connect('Home')
  const agent = new ChromeAgent(bridge, () => [])
  await agent.foldOthers([app(CHROME, '--profile-directory=Work'), app('com.example.writer')])
  expect([work.told('do'), home.told('do')]).toEqual([[], ['fold']])
  // A browser resource without a profile may open any of them.
  await agent.foldOthers([app(CHROME)])
  expect(home.told('do')).toEqual(['fold'])
})

test('Edge is never raised for another browser, nor another browser for Edge', async () => {
  const chrome = await connect('Default', 'Chrome/140')
  const agent = new ChromeAgent(bridge, () => [])
  expect(await agent.unfold(app(EDGE, '--profile-directory=Default'))).toBe(false)
  const edge = await connect('Default', 'Chrome/140 Edg/140')
  expect(await agent.unfold(app(EDGE, '--profile-directory=Default'))).toBe(true)
  expect([chrome.told('do'), edge.told('do')]).toEqual([[], ['unfold']])
  expect(await agent.unfold(app(CHROME, '--profile-directory=Default'))).toBe(true)
  expect(chrome.told('do')).toEqual(['unfold'])
})

test('if several browsers have a profile folder of that name, the resource is opened without raising a window', async () => {
  const chrome = await connect('Default')
  const agent = new ChromeAgent(bridge, browser =>
    [CHROME, 'com.brave.Browser', EDGE].includes(browser) ? [{ dir: 'Default' }] : [],
  )
  expect(await agent.unfold(app('com.brave.Browser', '--profile-directory=Default'))).toBe(false)
  expect(await agent.unfold(app(CHROME, '--profile-directory=Default'))).toBe(false)
  expect(chrome.told('do')).toEqual([])
})

test('a browser that is opened for a profile is recognised as that profile', async () => {
  const agent = new ChromeAgent(bridge, () => [])
  expect(await agent.unfold(app(CHROME, '--profile-directory="Profile 2"'))).toBe(false)
  const second = await connect('')
  await expect.poll(() => second.told('youAre')).toEqual(['Profile 2'])
  // Another connection that claims the same name is ignored.
  await connect('Profile 2')
  expect(bridge.status().profiles.map(({ label }) => label)).toEqual(['Profile 2', null])
})

test('the browser that comes forward gets the profile’s name, even if another one had it', async () => {
  const old = await connect('Work')
  const right = await connect('')
  const claim = bridge.claimProfile(profile('Work'), async () => right.say({ focused: true }))
  expect(await bridge.claimProfile(profile('Home'), async () => {})).toBe(false)
  expect(await claim).toBe(true)
  await expect.poll(() => [old.told('youAre'), right.told('youAre')]).toEqual([[null], ['Work']])
})

test.each([
  ['C:/Program Files/Google/Chrome Beta/Application/CHROME.EXE', 'com.google.Chrome.beta'],
  ['\\\\office\\apps\\msedge.exe', EDGE],
  ['chrome.exe', null],
  ['\\chrome.exe', null],
  ['company.thebrowser.Browser', 'company.thebrowser.Browser'],
  ['constructor', null],
])('%s is the browser %s', (target, id) => expect(chromiumIdOf(target)).toBe(id))

test.each([
  ['--profile-directory "Profile 2" --profile-directory=Home', 'Profile 2'],
  ['--profile-directory=', undefined],
  ['--incognito --profile-directory', undefined],
])('%s names the profile %s', (args, label) => {
  expect(chromeProfileOf(app(CHROME, args))?.label).toBe(label)
})

test('profiles are listed in the order in which the browser created them', () => {
  const home = folderForTest()
  const folder = join(home, 'Library/Application Support/Google/Chrome')
  mkdirSync(folder, { recursive: true })
  const info_cache = {
    'Guest Profile': {},
    'Profile 10': { name: 'Ten' },
    'Profile 2': { name: '' },
    Default: { name: 'Mina' },
  }
  writeFileSync(join(folder, 'Local State'), JSON.stringify({ profile: { info_cache } }))
  expect(readProfiles(CHROME, home, 'darwin').map(({ name }) => name)).toEqual([
    'Mina',
    'Profile 2',
    'Ten',
    'Guest Profile',
  ])
  expect(readProfiles(EDGE, home, 'darwin')).toEqual([])
})
