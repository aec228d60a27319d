// Runs `npm start` as from a terminal. A story can use only its output and the app's windows.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { vi } from 'vitest'
import { HANG_MS } from '#local/desktop/launch.ts'

const root = join(import.meta.dirname, '../..')
const ENDPOINT = /^Playwright can connect at (.+)$/
const TO_OPEN = /^To open: (.+)$/

export interface StartOptions {
  userData: string
  cloudData: string
  cloudPort: number
  timeZone: string
}

export type Terminal = ReturnType<typeof npmStart>

/** `await using` kills all processes that are still running. After Ctrl+C, npm itself gives no exit code. */
export function npmStart(
  { userData, cloudData, cloudPort, timeZone }: StartOptions,
  [program, ...args] = ['npm', 'start'],
) {
  assertInstalled()
  const npm = spawn(program, args, {
    cwd: root,
    // In its own process group, as a shell starts each command: Ctrl+C is sent to all of it.
    detached: true,
    env: {
      ...process.env,
      ORVANEL_USER_DATA: userData,
      ORVANEL_CLOUD_DATA: cloudData,
      ORVANEL_CLOUD_PORT: String(cloudPort),
      TZ: timeZone,
      // Set, so that a developer's .env can't name real services.
      ORVANEL_SUPABASE_URL: '',
      GOOGLE_CLIENT_ID: '',
      GOOGLE_CLIENT_SECRET: '',
      VITEST: '',
      DESKTOP_HEADLESS: '1',
      DESKTOP_INSPECT: '1',
      XDG_CONFIG_HOME: userData,
      PWTEST_SERVER_REGISTRY: join(userData, 'playwright'),
      npm_config_loglevel: 'notice',
      npm_config_update_notifier: 'false',
    },
  })
  let output = ''
  for (const stream of [npm.stdout, npm.stderr]) {
    stream.setEncoding('utf8').on('data', text => {
      output += text
    })
  }
  let hasEnded = false
  // The output closes when the last process that writes to it has ended.
  const ended = once(npm, 'close').then(([code]) => {
    hasEnded = true
    return code as number | null
  })
  const lines = () => output.split('\n').slice(0, -1)

  /** Answers a function that waits for the next line that matches. */
  function reader(form: RegExp): () => Promise<string> {
    let read = 0
    return () =>
      vi.waitFor(
        () => {
          const found = lines().flatMap(line => form.exec(line)?.[1] ?? [])[read]
          if (!found) throw new Error(`No further line like ${form} in:\n${output}`)
          read += 1
          return found
        },
        { timeout: HANG_MS },
      )
  }
  const nextEndpoint = reader(ENDPOINT)

  async function signal(name: NodeJS.Signals): Promise<number | null> {
    if (!hasEnded) process.kill(-npm.pid!, name)
    return ended
  }

  return {
    /** The main window of the app's next launch. Signing in restarts the app. */
    nextWindow: async () => mainWindow(await nextEndpoint()),
    /** The next address that the app opens in the browser. */
    nextAddress: reader(TO_OPEN),
    /** What was printed, except npm's own heading and the addresses above. */
    printed: () => lines().filter(line => line && ![/^> /, ENDPOINT, TO_OPEN].some(form => form.test(line))),
    /** Presses it twice, as people do when an app takes a moment to quit. Answers the exit code. */
    async pressCtrlC() {
      process.kill(-npm.pid!, 'SIGINT')
      await pause(100)
      return signal('SIGINT')
    },
    [Symbol.asyncDispose]: async () => void (await signal('SIGKILL')),
  }
}

/** The first of four consecutive free ports, below those that the system assigns to other stories. */
export async function freeCloudPort(): Promise<number> {
  const first = 20_000 + 4 * Math.floor(Math.random() * 2500)
  const free = await Promise.all([0, 1, 2, 3].map(offset => isFree(first + offset)))
  return free.every(Boolean) ? first : freeCloudPort()
}

function isFree(port: number): Promise<boolean> {
  return new Promise(resolve => {
    const server = createServer().on('error', () => resolve(false))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
  })
}

async function mainWindow(endpoint: string): Promise<Page> {
  const context = (await chromium.connect(endpoint)).contexts()[0]!
  context.setDefaultTimeout(HANG_MS)
  const opened = (address: RegExp) =>
    vi.waitUntil(() => context.pages().find(page => address.test(page.url())), { timeout: HANG_MS })
  // Signing in asks every window, and is refused if one of them is just beginning to load.
  await (await opened(/#capture$/)).waitForLoadState()
  return opened(/index\.html$/)
}

/** Otherwise `npm start` would replace node_modules while tests are running. */
function assertInstalled(): void {
  const stamp = join(root, 'node_modules/.installed')
  if (!existsSync(stamp) || !readFileSync(stamp).equals(readFileSync(join(root, 'package-lock.json')))) {
    throw new Error('The packages are out of date: run `node setup.mjs` first.')
  }
}
