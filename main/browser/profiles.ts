import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { splitArgs } from '#main/openers/split-args.ts'
import { refusal } from '#shared/language/refusal.ts'
import { type Resource, targetHere } from '#shared/records/workspace.ts'
import type { ProfileChoice, ProfileName } from './bridge.ts'

interface Browser {
  name: string
  mac: string
  windows: string
}

const EDGE = 'com.microsoft.edgemac'

/** The folders in which each browser stores its profiles. */
const BROWSERS: Record<string, Browser | null> = {
  'com.google.Chrome': { name: 'Chrome', mac: 'Google/Chrome', windows: 'Google/Chrome' },
  'com.google.Chrome.beta': {
    name: 'Chrome Beta',
    mac: 'Google/Chrome Beta',
    windows: 'Google/Chrome Beta',
  },
  'com.google.Chrome.dev': { name: 'Chrome Dev', mac: 'Google/Chrome Dev', windows: 'Google/Chrome Dev' },
  'com.google.Chrome.canary': {
    name: 'Chrome Canary',
    mac: 'Google/Chrome Canary',
    windows: 'Google/Chrome SxS',
  },
  [EDGE]: { name: 'Edge', mac: 'Microsoft Edge', windows: 'Microsoft/Edge' },
  'com.brave.Browser': {
    name: 'Brave',
    mac: 'BraveSoftware/Brave-Browser',
    windows: 'BraveSoftware/Brave-Browser',
  },
  'company.thebrowser.Browser': null,
}

export const CHROMIUM_BUNDLES = Object.keys(BROWSERS)

/** The Chromium browser of a resource: `target` is its bundle identifier on macOS, or the program's path on Windows. */
export function chromiumIdOf(target: string): string | null {
  if (Object.hasOwn(BROWSERS, target)) return target
  if (!/^([a-z]:[\\/]|\\\\)/i.test(target)) return null
  const folders = target.replaceAll('/', '\\').toLowerCase().split('\\')
  const file = folders.pop()
  if (file === 'msedge.exe') return EDGE
  if (file === 'brave.exe') return 'com.brave.Browser'
  if (file !== 'chrome.exe') return null
  if (folders.includes('chrome beta')) return 'com.google.Chrome.beta'
  if (folders.includes('chrome dev')) return 'com.google.Chrome.dev'
  return folders.includes('chrome sxs') ? 'com.google.Chrome.canary' : 'com.google.Chrome'
}

export const isChromium = (resource: Resource): boolean =>
  resource.kind === 'app' && chromiumIdOf(targetHere(resource).target) !== null

/** The browser profile that a resource's arguments name. */
export function chromeProfileOf(resource: Resource): ProfileName | null {
  if (!isChromium(resource)) return null
  const { target, args } = targetHere(resource)
  const given = splitArgs(args)
  const at = given.findIndex(arg => /^--profile-directory(=|$)/.test(arg))
  const label = at < 0 ? '' : given[at]!.includes('=') ? given[at]!.replace(/^[^=]*=/, '') : given[at + 1]
  return label ? { label, edge: chromiumIdOf(target) === EDGE } : null
}

/** The profiles of a browser on this device; none if they can't be read. */
export function readProfiles(
  target: string,
  home = homedir(),
  platform: NodeJS.Platform = process.platform,
): ProfileChoice[] {
  if (typeof target !== 'string') throw refusal('browserInvalid')
  const browser = BROWSERS[chromiumIdOf(target) ?? '']
  const file = browser && localState(browser, home, platform)
  if (!file) return []
  return Object.entries(profileCache(file))
    .map(([dir, value]) => ({ dir, name: nameOf(value) || dir }))
    .sort((a, b) => rank(a.dir) - rank(b.dir) || a.dir.localeCompare(b.dir))
}

/** All profiles of all browsers on this device, for an extension to choose from. */
export const profileChoices = (targets: readonly string[] = CHROMIUM_BUNDLES): ProfileChoice[] =>
  targets.flatMap(target => {
    const browser = BROWSERS[chromiumIdOf(target) ?? '']?.name ?? target
    return readProfiles(target).map(profile => ({ ...profile, browser }))
  })

function localState({ mac, windows }: Browser, home: string, platform: NodeJS.Platform): string | null {
  if (platform === 'darwin') return join(home, 'Library/Application Support', mac, 'Local State')
  if (platform !== 'win32') return null
  const local = process.env.LOCALAPPDATA ?? join(home, 'AppData', 'Local')
  return join(local, windows, 'User Data', 'Local State')
}

function profileCache(file: string): Record<string, unknown> {
  try {
    const cache = JSON.parse(readFileSync(file, 'utf8'))?.profile?.info_cache
    return typeof cache === 'object' && cache !== null ? cache : {}
  } catch {
    return {}
  }
}

const nameOf = (value: unknown): string =>
  typeof value === 'object' && value !== null && 'name' in value && typeof value.name === 'string'
    ? value.name
    : ''

/** "Default" first, then the numbered ones in order, then the rest. */
function rank(dir: string): number {
  if (dir === 'Default') return -1
  const number = /^Profile (\d+)$/.exec(dir)?.[1]
  return number ? Number(number) : Number.MAX_SAFE_INTEGER
}
