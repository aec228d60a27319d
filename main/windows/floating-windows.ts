import {
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  type Rectangle,
  screen,
  type WebContents,
} from 'electron'
import { captureWindowOptions } from '#main/windows/options.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'

const COLLAPSED_HEIGHT = 44
const RHYTHM_HEIGHT = 430
const STEP = 24

export interface FloatingWindowsDeps {
  webPreferences: BrowserWindowConstructorOptions['webPreferences']
  load(window: BrowserWindow): void
  prepareClose(event: { preventDefault(): void }, window: BrowserWindow): void
  /** Shows a floating window's content in the main window. */
  reveal(target: FloatingTarget, stopTimer: boolean): void
  ground(): string
  platform?: NodeJS.Platform
}

interface Entry {
  window: BrowserWindow
  target: FloatingTarget
  collapsed: boolean
  /** The size to restore: on Windows that of the content, on macOS that of the window. */
  width: number
  height: number
}

/**
 * The small windows that stay above other apps, each with one task, note, picture or timer. Each target has
 * one window.
 */
export class FloatingWindows {
  private readonly deps: FloatingWindowsDeps
  private readonly onWindows: boolean
  private readonly entries = new Map<string, Entry>()
  private rhythmSessionId: string | null = null

  constructor(deps: FloatingWindowsDeps) {
    this.deps = deps
    this.onWindows = (deps.platform ?? process.platform) === 'win32'
  }

  windows(): BrowserWindow[] {
    return [...this.entries.values()].map(({ window }) => window)
  }

  open(target: FloatingTarget): void {
    const key = JSON.stringify(target)
    const open = this.entries.get(key)
    if (open) {
      this.setCollapsed(open, false)
      open.window.show()
      open.window.focus()
      return
    }
    const { workArea } = screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
    const { width, height } = this.firstSize(target, workArea)
    const window = new BrowserWindow({
      width,
      height,
      ...this.firstPlace(workArea, width, height),
      minWidth: 280,
      minHeight: minHeight(target),
      frame: false,
      show: false,
      alwaysOnTop: true,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      // On macOS, the click that comes from another app would otherwise only focus the window.
      acceptFirstMouse: target.kind === 'timer',
      ...captureWindowOptions(this.deps.platform),
      backgroundColor: this.deps.ground(),
      webPreferences: this.deps.webPreferences,
    })
    if (this.onWindows) window.setAlwaysOnTop(true, 'pop-up-menu')
    this.entries.set(key, { window, target, collapsed: false, width, height })
    window.once('ready-to-show', () => window.show())
    window.on('close', event => this.deps.prepareClose(event, window))
    window.once('closed', () => this.entries.delete(key))
    this.deps.load(window)
  }

  context(sender: WebContents): { target: FloatingTarget; collapsed: boolean } {
    const { target, collapsed } = this.entryOf(sender)
    return { target, collapsed }
  }

  collapse(sender: WebContents, collapsed: boolean): void {
    this.setCollapsed(this.entryOf(sender), collapsed)
  }

  /** Restores a window to its full size, if it is one of these. */
  expand(window: BrowserWindow): void {
    const entry = [...this.entries.values()].find(entry => entry.window === window)
    if (entry) this.setCollapsed(entry, false)
  }

  close(sender: WebContents): void {
    this.entryOf(sender).window.close()
  }

  reveal(sender: WebContents, stopTimer: boolean): void {
    this.deps.reveal(this.entryOf(sender).target, stopTimer)
  }

  /** The session with a running rhythm: its timer window is larger, and stays so. */
  setRhythm(sessionId: string | null): void {
    if (sessionId === this.rhythmSessionId) return
    this.rhythmSessionId = sessionId
    for (const entry of this.entries.values()) {
      if (entry.target.kind !== 'timer' || entry.target.sessionId !== sessionId) continue
      const { workArea } = screen.getDisplayMatching(entry.window.getBounds())
      const current = entry.collapsed ? entry.height : this.sizeOf(entry.window).height
      entry.height = Math.min(Math.max(RHYTHM_HEIGHT, current), workArea.height)
      if (entry.collapsed) continue
      this.resize(entry.window, this.sizeOf(entry.window).width, entry.height)
      keepInside(entry.window, workArea)
    }
  }

  private entryOf(sender: WebContents): Entry {
    const entry = [...this.entries.values()].find(({ window }) => window.webContents === sender)
    if (!entry) throw refusal('onlyInFloatingWindows')
    return entry
  }

  private setCollapsed(entry: Entry, collapsed: boolean): void {
    if (entry.collapsed === collapsed) return
    const { window } = entry
    const { workArea } = screen.getDisplayMatching(window.getBounds())
    if (collapsed) Object.assign(entry, this.sizeOf(window))
    const height = collapsed ? COLLAPSED_HEIGHT : Math.min(entry.height, workArea.height)
    if (this.onWindows) window.setResizable(!collapsed)
    window.setMinimumSize(280, collapsed ? COLLAPSED_HEIGHT : minHeight(entry.target))
    this.resize(window, entry.width, height)
    if (!this.onWindows) window.setResizable(!collapsed)
    keepInside(window, workArea)
    entry.collapsed = collapsed
    window.webContents.send('floating:collapsed', collapsed)
  }

  private sizeOf(window: BrowserWindow): { width: number; height: number } {
    const [width = 0, height = 0] = this.onWindows ? window.getContentSize() : window.getSize()
    return { width, height }
  }

  private resize(window: BrowserWindow, width: number, height: number): void {
    if (this.onWindows) window.setContentSize(width, height)
    else window.setBounds({ ...window.getBounds(), height })
  }

  private firstSize(target: FloatingTarget, workArea: Rectangle) {
    const withRhythm = target.kind === 'timer' && target.sessionId === this.rhythmSessionId
    const height = { item: 440, image: 320, timer: withRhythm ? RHYTHM_HEIGHT : 280 }[target.kind]
    const width = target.kind === 'timer' ? 320 : 420
    return { width: Math.min(width, workArea.width), height: Math.min(height, workArea.height) }
  }

  /** Places each window further down and left from the top right corner, and starts again after six. */
  private firstPlace(workArea: Rectangle, width: number, height: number) {
    const offset = (this.entries.size % 6) * STEP
    return {
      x: Math.max(workArea.x, workArea.x + workArea.width - width - STEP - offset),
      y: Math.min(workArea.y + 64 + offset, workArea.y + workArea.height - height),
    }
  }
}

const minHeight = (target: FloatingTarget) => (target.kind === 'timer' ? 180 : 240)

function keepInside(window: BrowserWindow, workArea: Rectangle): void {
  const { x, y, height } = window.getBounds()
  const top = Math.max(workArea.y, Math.min(y, workArea.y + workArea.height - height))
  if (top !== y) window.setPosition(x, top)
}
