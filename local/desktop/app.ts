import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { headless, locale, startChromium, stopChromium } from './chromium.ts'
import { Preventable } from './events.ts'
import { holdInstanceLock } from './instance-lock.ts'
import { paths } from './paths.ts'
import { sessionEvents } from './session.ts'
import { BrowserWindow, windowEvents } from './window.ts'

class App extends EventEmitter {
  readonly isPackaged = Boolean(process.env.DESKTOP_PACKAGED)
  readonly commandLine = new CommandLine()
  readonly #folder = appFolder()
  readonly #package: { version: string; productName: string }
  #quitting = false
  #exiting = false
  #releaseLock: (() => void) | undefined
  #relaunch: { args: string[] } | undefined
  readonly #ready = this.#becomeReady()

  constructor() {
    super()
    this.#package = JSON.parse(readFileSync(join(this.#folder, 'package.json'), 'utf8'))
  }

  whenReady(): Promise<void> {
    return this.#ready
  }

  getPath(name: string): string {
    const path = paths[name]
    if (path === undefined) throw new Error(`Failed to get '${name}' path`)
    if (name === 'userData' && process.env.VITEST) mkdirSync(path, { recursive: true })
    return path
  }
  setPath(name: string, path: string): void {
    paths[name] = path
  }
  getAppPath(): string {
    return this.#folder
  }
  getName(): string {
    return this.#package.productName
  }
  getVersion(): string {
    return process.env.DESKTOP_VERSION || this.#package.version
  }
  setAppUserModelId(_id: string): void {}

  /** Answers immediately; later launches with the same data folder cause a "second-instance" event in the first one. */
  requestSingleInstanceLock(data?: unknown): boolean {
    try {
      this.#releaseLock ??= holdInstanceLock(paths.userData, data, (argv, folder, data) =>
        this.emit('second-instance', {}, argv, folder, data),
      )
    } catch (error) {
      console.error(`Orvanel can't write to its data folder ${paths.userData}: ${(error as Error).message}`)
      process.exit(1)
    }
    // Starts the browser while the app opens its data.
    if (this.#releaseLock) void startChromium().catch(error => this.#cannotShow(error))
    else console.error('Orvanel is running already.')
    return this.#releaseLock !== undefined
  }
  releaseSingleInstanceLock(): void {
    this.#releaseLock?.()
    this.#releaseLock = undefined
  }

  focus(_options?: { steal: boolean }): void {
    BrowserWindow.getAllWindows()[0]?.focus()
  }
  hide(): void {
    for (const window of BrowserWindow.getAllWindows()) window.hide()
  }
  show(): void {
    for (const window of BrowserWindow.getAllWindows()) window.show()
  }

  /** Asks the app, then each window; any of them can refuse. */
  quit(): void {
    if (this.#quitting) return
    const event = new Preventable()
    this.emit('before-quit', event)
    if (event.defaultPrevented) return
    this.#quitting = true
    for (const window of BrowserWindow.getAllWindows()) if (this.#quitting) window.close()
    this.windowClosed()
  }

  relaunch({ args = process.argv.slice(2) }: { args?: string[]; execPath?: string } = {}): void {
    this.#relaunch = { args }
  }

  exit(code = 0): void {
    if (this.#exiting) return
    this.#exiting = true
    this.emit('quit', {}, code)
    // A browser that doesn't answer must not keep the app running: closing the pipe ends it.
    const patience = new Promise(done => setTimeout(done, 3000))
    void Promise.race([stopChromium(), patience]).then(() => {
      this.releaseSingleInstanceLock()
      if (this.#relaunch) this.#startAgain(this.#relaunch.args)
      process.exit(code)
    })
  }

  // ---- not part of Electron

  windowKept(): void {
    this.#quitting = false
  }

  windowClosed(): void {
    if (BrowserWindow.getAllWindows().length) return
    if (!this.#quitting) {
      if (!this.emit('window-all-closed')) this.quit()
      return
    }
    const event = new Preventable()
    this.emit('will-quit', event)
    if (event.defaultPrevented) this.#quitting = false
    else this.exit(0)
  }

  async #becomeReady(): Promise<void> {
    await new Promise(setImmediate) // lets the app's first statements run, which set its data folder
    // The size of a real screen is known only to the browser.
    if (!headless && !this.#exiting) await startChromium().catch(error => this.#cannotShow(error))
    this.emit('ready', {}, {})
  }

  /** The parent process starts the next one, so that a terminal or a test still controls the app. */
  #startAgain(args: string[]): void {
    if (process.send) {
      process.send({ relaunch: args, version: process.env.DESKTOP_VERSION })
      return
    }
    const [, main = ''] = process.argv
    spawn(process.execPath, [...process.execArgv, main, ...args], {
      detached: true,
      stdio: 'inherit',
    }).unref()
  }

  #cannotShow(error: unknown): void {
    if (this.#exiting) return
    console.error(error instanceof Error ? error.message : error)
    this.exit(1)
  }
}

/** Command-line switches of this process; `lang` is also the language of every page. */
class CommandLine {
  readonly #switches = new Map(
    process.argv
      .filter(argument => argument.startsWith('--'))
      .map(argument => /^--([^=]+)=?(.*)$/s.exec(argument) ?? ['', '', ''])
      .map(([, name = '', value = '']) => [name, value]),
  )

  appendSwitch(name: string, value = ''): void {
    this.#switches.set(name, value)
    if (name === 'lang') locale.name = value
  }
  removeSwitch(name: string): void {
    this.#switches.delete(name)
  }
  getSwitchValue(name: string): string {
    return this.#switches.get(name) ?? ''
  }
}

export const app = new App()

windowEvents.on('created', window => app.emit('browser-window-created', {}, window))
sessionEvents.on('created', session => app.emit('session-created', session))
windowEvents.on('closed', () => app.windowClosed())
windowEvents.on('kept', () => app.windowKept())
windowEvents.on('quit', () => app.quit())
windowEvents.once('created', () => {
  if (!headless) void import('./desk.ts').then(({ openDesk }) => openDesk())
})
if (!process.env.VITEST) {
  // As in Electron, the app quits at the first signal, and the second one kills it.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => app.quit())
  process.on('message', message => message === 'quit' && app.quit()) // from `npm start`
  process.on('disconnect', () => app.quit()) // the process that started the app has ended
  process.channel?.unref()
}

/** The folder with the app's package.json, above its main script. */
function appFolder(): string {
  let folder = process.env.VITEST ? process.cwd() : dirname(resolve(process.argv[1] ?? '.'))
  while (!existsSync(join(folder, 'package.json')) && folder !== dirname(folder)) folder = dirname(folder)
  return folder
}
