// Starts an app on this stand-in in its own process and controls it from outside: for story tests and screenshots.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core'
import type * as Layer from './electron.ts'

export interface LaunchOptions {
  /** The data folder; without one, the app gets a temporary folder that is deleted when it is closed. */
  userData?: string
  os?: 'macos' | 'windows'
  /** Switches for the app, such as "--lang=en-GB". */
  args?: string[]
  env?: Record<string, string>
}

interface Message {
  id?: number
  value?: unknown
  error?: string
  endpoint?: string
  relaunch?: string[]
  version?: string
}
interface Call {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** The time-out after which anything counts as hanging; far longer than a busy machine needs. */
export const HANG_MS = 120_000

// A URL: Node would take a Windows path's drive letter for a URL scheme.
const hook = new URL('./hook.ts', import.meta.url).href

/** A running app. `await using app = await App.launch(…)` closes it at the end of the block. */
export class App {
  static async launch(main: string, options: LaunchOptions = {}): Promise<App> {
    const app = new App(main, options)
    try {
      await app.start()
    } catch (error) {
      await app.close()
      throw error
    }
    return app
  }

  readonly userData: string
  /** The app's standard output and error. */
  output = ''
  readonly #main: string
  readonly #options: LaunchOptions
  readonly #calls = new Map<number, Call>()
  #child: ChildProcess | undefined
  #browser: Browser | undefined
  #exited: Promise<number | null> = Promise.resolve(null)
  #relaunched: Promise<void> | undefined
  #count = 0

  private constructor(main: string, options: LaunchOptions) {
    this.#main = main
    this.#options = options
    this.userData = options.userData ?? mkdtempSync(join(tmpdir(), 'orvanel-story-'))
  }

  /** Starts the app again on the same data, after it has quit or was killed. */
  async start(args = this.#options.args ?? [], version = ''): Promise<void> {
    const child = spawn(process.execPath, ['--import', hook, this.#main, ...args], {
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      serialization: 'advanced',
      env: {
        ...process.env,
        VITEST: '',
        DESKTOP_HEADLESS: process.env.DESKTOP_HEADLESS ?? '1',
        DESKTOP_TEST: '1',
        DESKTOP_OS: this.#options.os ?? 'macos',
        DESKTOP_VERSION: version,
        ORVANEL_USER_DATA: this.userData,
        XDG_CONFIG_HOME: this.userData,
        PWTEST_SERVER_REGISTRY: join(this.userData, 'playwright'),
        ...this.#options.env,
      },
    })
    this.#child = child
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (text: Buffer) => {
        this.output += text
      })
    }
    const patience = setTimeout(() => child.kill('SIGKILL'), HANG_MS) // an app that hangs would outlive its test
    let relaunch: Message | undefined
    this.#exited = once(child, 'exit').then(([code]) => {
      clearTimeout(patience)
      for (const call of this.#calls.values()) call.reject(new Error('The app has ended.'))
      this.#calls.clear()
      if (relaunch) this.#relaunched = this.start(relaunch.relaunch, relaunch.version)
      return code as number | null
    })
    const endpoint = await new Promise<string>((resolve, reject) => {
      void this.#exited.then(code => reject(new Error(`The app ended early (${code}):\n${this.output}`)))
      child.on('message', (message: Message) => {
        if (message.endpoint) resolve(message.endpoint)
        else if (message.relaunch) relaunch = message
        else this.#answered(message)
      })
    })
    clearTimeout(patience)
    this.#browser = await chromium.connect(endpoint)
    this.context.setDefaultTimeout(HANG_MS)
  }

  get context(): BrowserContext {
    const context = this.#browser?.contexts()[0]
    if (!context) throw new Error('The app is not running.')
    return context
  }

  /** Waits for the page of a window: the main window's, or the one loaded with this location hash. */
  async window(hash = ''): Promise<Page> {
    for (const until = Date.now() + HANG_MS; Date.now() < until; await pause(20)) {
      const page = this.windows(hash)[0]
      if (page) return page
    }
    throw new Error(`No window "${hash}" has opened.\n${this.output}`)
  }

  windows(hash = ''): Page[] {
    return this.context.pages().filter(page => {
      const { hostname, hash: found } = new URL(page.url())
      return hostname.endsWith('orvanel.localhost') && found === (hash && `#${hash}`)
    })
  }

  /**
   * Runs a function inside the main process. It gets the module `electron`, with `desktop` for events outside
   * the app (shortcuts, dialogs, lock screen), and one argument; it can't use anything else of the test.
   */
  run<T, A>(action: (electron: typeof Layer, arg: A) => T, arg?: A): Promise<Awaited<T>> {
    this.#count += 1
    const id = this.#count
    return new Promise((resolve, reject) => {
      this.#calls.set(id, { resolve: value => resolve(value as Awaited<T>), reject })
      this.#child?.send({ id, code: String(action), arg }, error => error && reject(error))
    })
  }

  /** Asks the app to quit, as the system does, and answers its exit code; waits while a window refuses. */
  async quit(): Promise<number | null> {
    // Not with a signal, which would kill the app on Windows. The call fails if the app ends before answering.
    const ask = () => this.run(({ app }) => void app.quit()).catch(() => {})
    // On a busy machine, the windows may miss the time limit for saving. The app then stays until it is asked again.
    const again = setInterval(ask, 15_000)
    void ask()
    await this.#exited
    clearInterval(again)
    return this.ended()
  }

  /** Closes the terminal in which the app was started. */
  closeTerminal(): void {
    this.#child?.stdout?.destroy()
    this.#child?.stderr?.destroy()
  }

  /** Kills the app. */
  async kill(): Promise<void> {
    this.#child?.kill('SIGKILL')
    await this.ended()
  }

  async restart(): Promise<void> {
    await this.quit()
    await this.start()
  }

  /** Waits until the app has ended by itself. */
  async ended(): Promise<number | null> {
    const code = await this.#exited
    while (chromiumRuns(this.userData)) await pause(20)
    return code
  }

  /** Waits until the app has ended and restarted itself. */
  async relaunched(): Promise<void> {
    await this.#exited
    await this.#relaunched
    this.#relaunched = undefined
  }

  async close(): Promise<void> {
    const patience = setTimeout(() => this.#child?.kill('SIGKILL'), 5000)
    await this.quit()
    clearTimeout(patience)
    if (!this.#options.userData) rmSync(this.userData, { recursive: true, force: true, maxRetries: 20 })
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.close()
  }

  #answered({ id = 0, value, error }: Message): void {
    const call = this.#calls.get(id)
    this.#calls.delete(id)
    if (error === undefined) call?.resolve(value)
    else call?.reject(new Error(error))
  }
}

const pause = (ms: number) => new Promise(done => setTimeout(done, ms))

/** Chromium stores its process id in its profile: a new one can't use the profile until the old one has ended. */
function chromiumRuns(userData: string): boolean {
  try {
    const pid = readlinkSync(join(userData, 'chromium/SingletonLock')).split('-').at(-1)
    process.kill(Number(pid), 0)
    return true
  } catch {
    return false
  }
}
