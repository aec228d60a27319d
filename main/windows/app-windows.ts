import { join } from 'node:path'
import { BrowserWindow, nativeTheme, screen, type WebPreferences } from 'electron'
import type { Departure } from '#main/ipc/departure.ts'
import { type ProfileGate, runProfileWork, sendQuietly } from '#main/ipc/profile-gate.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'
import { FloatingWindows } from './floating-windows.ts'
import { CAPTURE_SIZE, captureWindowOptions, mainWindowOptions } from './options.ts'
import { loadRenderer, whenLoaded } from './page.ts'
import { MIN, readState, resolveBounds, restoreWindowContent, trackWindowState } from './window-state.ts'

export interface AppWindowsDeps {
  /** `window-state.json`. */
  stateFile: string
  /** The session partition of the profile's windows. */
  partition: string
  hasProfile: boolean
  gate: ProfileGate
  /** Has windows save before they close. */
  departure: Departure
  /** Called when a main window has appeared. */
  shown(): void
}

/** The windows of the open profile: the main window, the quick-add window and the floating windows. */
export class AppWindows {
  main: BrowserWindow | null = null
  capture: BrowserWindow | null = null
  readonly floating: FloatingWindows
  private readonly deps: AppWindowsDeps
  private readonly webPreferences: WebPreferences

  constructor(deps: AppWindowsDeps) {
    this.deps = deps
    this.webPreferences = {
      preload: join(import.meta.dirname, '../preload/preload.cjs'),
      partition: deps.partition,
      // The preload script has only been tried without Electron's sandbox, which `local/desktop` lacks.
      sandbox: false,
    }
    this.floating = new FloatingWindows({
      webPreferences: this.webPreferences,
      load: window => loadRenderer(window, 'floating'),
      prepareClose: (event, window) => deps.departure.prepareClose(event, window),
      reveal: (target, stopTimer) => this.revealFloatingSource(target, stopTimer),
      ground,
    })
    nativeTheme.on('updated', () => {
      for (const window of this.all()) window.setBackgroundColor(ground())
    })
  }

  /** Every open window of the profile, the main one first. */
  all(): BrowserWindow[] {
    return [this.main, this.capture, ...this.floating.windows()].filter(
      window => window !== null && !window.isDestroyed(),
    ) as BrowserWindow[]
  }

  broadcast(channel: string, ...args: unknown[]): void {
    for (const { webContents } of this.all()) sendQuietly(webContents, channel, ...args)
  }

  createWindow(openSettings = false): BrowserWindow {
    const { stateFile, departure, shown } = this.deps
    const saved = readState(stateFile)
    const work = screen.getPrimaryDisplay().workArea
    const displays = screen.getAllDisplays().map(({ workArea }) => workArea)
    const { maximized, ...bounds } = resolveBounds(saved, displays, work)
    const window = new BrowserWindow({
      ...bounds,
      minWidth: MIN.width,
      minHeight: MIN.height,
      show: false,
      backgroundColor: ground(),
      ...mainWindowOptions(),
      webPreferences: this.webPreferences,
    })
    this.main = window
    if (process.platform === 'win32') {
      // The tracker remembers the last normal state, so it has to start before the window is maximised.
      restoreWindowContent(window, saved, work)
      trackWindowState(window, stateFile)
      if (maximized) window.maximize()
    } else {
      if (maximized) window.maximize()
      trackWindowState(window, stateFile)
    }
    window.once('ready-to-show', () => {
      window.show()
      if (openSettings) window.webContents.send('settings:open')
      shown()
    })
    window.on('close', event => departure.prepareClose(event, window))
    window.once('closed', () => {
      this.main = null
      departure.windowClosed()
    })
    loadRenderer(window)
    return window
  }

  createCaptureWindow(): void {
    const window = new BrowserWindow({
      ...CAPTURE_SIZE,
      useContentSize: true,
      show: false,
      frame: false,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      alwaysOnTop: true,
      ...captureWindowOptions(),
      backgroundColor: ground(),
      webPreferences: this.webPreferences,
    })
    this.capture = window
    if (process.platform === 'win32') window.setAlwaysOnTop(true, 'pop-up-menu')
    window.on('blur', () => window.hide())
    window.on('close', event => {
      // Hidden instead of closed: the shortcut needs the window again, and so does every change of account.
      if (this.deps.departure.quitting) return
      event.preventDefault()
      window.hide()
    })
    window.once('closed', () => {
      this.capture = null
    })
    loadRenderer(window, 'capture')
  }

  /** The global shortcut: shows the quick-add window on the current display, or hides it. */
  toggleCapture(): void {
    runProfileWork(this.deps.gate, () => {
      const { capture } = this
      if (!this.deps.hasProfile) this.showMain()
      else if (capture?.isVisible()) capture.hide()
      else if (capture) {
        const { workArea } = screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
        capture.setPosition(
          Math.round(workArea.x + (workArea.width - CAPTURE_SIZE.width) / 2),
          Math.round(workArea.y + workArea.height / 3),
        )
        capture.show()
        capture.focus()
      }
    })
  }

  /** Brings the main window forward, or creates one. */
  showMain(): BrowserWindow {
    if (!this.main) return this.createWindow()
    this.bringForward(this.main)
    return this.main
  }

  bringForward(window: BrowserWindow): void {
    this.floating.expand(window)
    if (window.isMinimized()) window.restore()
    window.show()
    window.focus()
  }

  showSettings(): void {
    runProfileWork(this.deps.gate, () => {
      if (!this.main) {
        this.createWindow(true)
        return
      }
      const window = this.showMain()
      whenLoaded(window, () => window.webContents.send('settings:open'))
    })
  }

  /** Closes every window at once, without asking. */
  destroyAll(): void {
    for (const window of this.all()) {
      window.hide()
      window.destroy()
    }
    this.main = null
    this.capture = null
  }

  private revealFloatingSource(target: FloatingTarget, stopTimer: boolean): void {
    const window = this.showMain()
    whenLoaded(window, () => window.webContents.send('floating:reveal', target, stopTimer))
  }
}

export const ground = (): string => (nativeTheme.shouldUseDarkColors ? '#1E1B17' : '#F7F4EE')
