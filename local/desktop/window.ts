import { EventEmitter } from 'node:events'
import { fileURLToPath } from 'node:url'
import { headless, type Pane, screenSize } from './chromium.ts'
import { Preventable } from './events.ts'
import type { NativeImage } from './images.ts'
import { type Session, session } from './session.ts'
import { WebContents } from './web-contents.ts'

// This stand-in declares its own types: with Electron's in the program, the type check couldn't show what is
// missing here.
export interface Rectangle {
  x: number
  y: number
  width: number
  height: number
}
export interface WebPreferences {
  preload?: string
  partition?: string
  session?: Session
  sandbox?: boolean
  contextIsolation?: boolean
  nodeIntegration?: boolean
  nodeIntegrationInWorker?: boolean
  nodeIntegrationInSubFrames?: boolean
  webviewTag?: boolean
  webSecurity?: boolean
  allowRunningInsecureContent?: boolean
  spellcheck?: boolean
  devTools?: boolean
  backgroundThrottling?: boolean
  additionalArguments?: string[]
}
export interface BrowserWindowConstructorOptions extends Partial<Rectangle> {
  show?: boolean
  center?: boolean
  useContentSize?: boolean
  minWidth?: number
  minHeight?: number
  maxWidth?: number
  maxHeight?: number
  resizable?: boolean
  movable?: boolean
  minimizable?: boolean
  maximizable?: boolean
  closable?: boolean
  fullscreenable?: boolean
  fullscreen?: boolean
  focusable?: boolean
  alwaysOnTop?: boolean
  skipTaskbar?: boolean
  frame?: boolean
  transparent?: boolean
  hasShadow?: boolean
  roundedCorners?: boolean
  acceptFirstMouse?: boolean
  autoHideMenuBar?: boolean
  parent?: BrowserWindow
  modal?: boolean
  title?: string
  icon?: string | NativeImage
  type?: string
  titleBarStyle?: 'default' | 'hidden' | 'hiddenInset' | 'customButtonsOnHover'
  titleBarOverlay?: boolean | { color?: string; symbolColor?: string; height?: number }
  trafficLightPosition?: { x: number; y: number }
  backgroundColor?: string
  webPreferences?: WebPreferences
}
type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'
type AlwaysOnTopLevel =
  | 'normal'
  | 'floating'
  | 'torn-off-menu'
  | 'modal-panel'
  | 'main-menu'
  | 'status'
  | 'pop-up-menu'
  | 'screen-saver'
  | 'dock'

/** Events about windows, for other modules that must not import this one. */
export const windowEvents = new EventEmitter()

const all = new Set<BrowserWindow>()
let focused: BrowserWindow | null = null

/** Answers synchronously from its own state, as Electron does, while the real window follows. */
export class BrowserWindow extends EventEmitter {
  static getAllWindows(): BrowserWindow[] {
    return [...all]
  }
  static getFocusedWindow(): BrowserWindow | null {
    return focused
  }
  static fromWebContents(contents: WebContents): BrowserWindow | null {
    return [...all].find(window => window.webContents === contents) ?? null
  }

  readonly id: number
  readonly webContents: WebContents
  /** The options that the app gave, including those that have no effect here: frame, level, colour. */
  readonly options: BrowserWindowConstructorOptions
  #bounds: Rectangle
  #visible: boolean
  #state: WindowState = 'normal'
  #shapeWaits = false
  #gone = false
  #title: string

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super()
    this.options = { ...options }
    const { width = 800, height = 600, webPreferences = {} } = options
    this.#bounds = {
      width,
      height,
      x: options.x ?? Math.round((screenSize.width - width) / 2),
      y: options.y ?? Math.round((screenSize.height - height) / 2),
    }
    this.#visible = options.show !== false
    this.#title = options.title ?? 'Orvanel'
    const partition = webPreferences.session ?? session.fromPartition(webPreferences.partition ?? '')
    this.webContents = new WebContents(
      {
        opened: pane => this.#opened(pane),
        focusChanged: kind => this.#focusChanged(kind),
        moved: to => {
          if (this.#state === 'normal') this.#moved(to)
        },
        closeAsked: () => this.close(),
        closed: () => this.#closed(),
        bounds: () => this.#bounds,
      },
      partition,
      webPreferences.preload,
    )
    this.id = this.webContents.id
    this.on('resize', () => this.webContents.keepZoom())
    this.webContents.on('ready-to-show', () => this.emit('ready-to-show'))
    all.add(this)
    this.webContents.open()
    windowEvents.emit('created', this)
  }

  loadFile(file: string, { hash = '' }: { hash?: string } = {}): Promise<void> {
    return this.webContents.loadFile(file, hash)
  }
  loadURL(url: string): Promise<void> {
    if (!url.startsWith('file:')) return this.webContents.loadURL(url)
    const [path = '', hash] = url.split('#')
    return this.webContents.loadFile(fileURLToPath(path), hash)
  }
  reload(): void {
    this.webContents.reload()
  }

  close(): void {
    if (this.#gone) return
    const event = new Preventable()
    this.emit('close', event)
    if (event.defaultPrevented) windowEvents.emit('kept')
    else setImmediate(() => this.destroy())
  }
  destroy(): void {
    this.#closed()
    this.webContents.destroy()
  }

  show(): void {
    this.#setVisible(true)
    this.focus()
  }
  hide(): void {
    this.#setVisible(false)
    this.#setWindowState('minimized')
    if (headless) this.#focusChanged('blur')
  }
  focus(): void {
    if (!this.#visible) return
    this.webContents.do(async pane => {
      await setWindowState(pane, this.#state === 'maximized' ? 'maximized' : 'normal')
      await pane.page.bringToFront()
    })
    // Headless pages don't always get focus events, so the requested state is assumed.
    this.webContents.do(() => this.webContents.trueFocus())
  }
  blur(): void {
    if (focused === this) this.#unfocus()
  }

  minimize(): void {
    this.#setState('minimized', 'minimize')
  }
  maximize(): void {
    this.#setState('maximized', 'maximize')
  }
  restore(): void {
    this.#setState('normal', 'restore')
  }
  setFullScreen(on: boolean): void {
    this.#setState(on ? 'fullscreen' : 'normal', on ? 'enter-full-screen' : 'leave-full-screen')
  }

  isVisible(): boolean {
    return this.#visible
  }
  isMinimized(): boolean {
    return this.#state === 'minimized'
  }
  isMaximized(): boolean {
    return this.#state === 'maximized'
  }
  isFullScreen(): boolean {
    return this.#state === 'fullscreen'
  }
  isDestroyed(): boolean {
    return this.#gone
  }

  getNormalBounds(): Rectangle {
    return { ...this.#bounds }
  }
  getBounds(): Rectangle {
    const filling = this.#state === 'maximized' || this.#state === 'fullscreen'
    return filling ? { x: 0, y: 0, ...screenSize } : { ...this.#bounds }
  }
  setBounds(bounds: Partial<Rectangle>, _animate?: boolean): void {
    const to = { ...this.#bounds, ...bounds }
    to.width = Math.max(to.width, this.options.minWidth ?? 0)
    to.height = Math.max(to.height, this.options.minHeight ?? 0)
    // Moving or resizing a real window makes it visible, so a hidden one gets its bounds when it is shown.
    if (headless || this.#visible) this.webContents.do(pane => shape(pane, to))
    else this.#shapeWaits = true
    this.#moved(to)
  }
  getSize(): number[] {
    const { width, height } = this.getBounds()
    return [width, height]
  }
  setSize(width: number, height: number, _animate?: boolean): void {
    this.setBounds({ width, height })
  }
  getContentSize(): number[] {
    return this.getSize()
  }
  setContentSize(width: number, height: number, _animate?: boolean): void {
    this.setBounds({ width, height })
  }
  setPosition(x: number, y: number, _animate?: boolean): void {
    this.setBounds({ x, y })
  }
  setMinimumSize(width: number, height: number): void {
    Object.assign(this.options, { minWidth: width, minHeight: height })
  }

  setResizable(resizable: boolean): void {
    this.options.resizable = resizable
  }
  setAlwaysOnTop(alwaysOnTop: boolean, _level?: AlwaysOnTopLevel, _relativeLevel?: number): void {
    this.options.alwaysOnTop = alwaysOnTop
  }
  setBackgroundColor(color: string): void {
    this.options.backgroundColor = color
  }
  setTitle(title: string): void {
    this.#title = title
  }
  getTitle(): string {
    return this.#title
  }

  async #opened(pane: Pane): Promise<void> {
    await shape(pane, this.#bounds)
    if (!this.#visible) await setWindowState(pane, 'minimized')
    else if (this.#state !== 'normal') await setWindowState(pane, this.#state)
  }

  #setVisible(visible: boolean): void {
    if (this.#visible === visible) return
    this.#visible = visible
    if (this.#shapeWaits) {
      this.#shapeWaits = false
      const to = this.#bounds
      this.#setWindowState('normal')
      this.webContents.do(pane => shape(pane, to))
    }
    this.emit(visible ? 'show' : 'hide')
  }

  #setState(state: WindowState, event: string): void {
    if (this.#state === state) return
    this.#state = state
    this.#setWindowState(state)
    // A headless window keeps its size, whatever its state.
    if (headless && state !== 'minimized') this.webContents.do(pane => shape(pane, this.getBounds()))
    this.emit(event)
    if (state !== 'minimized') this.emit('resize')
  }

  #setWindowState(state: WindowState): void {
    this.webContents.do(pane => setWindowState(pane, state))
  }

  #focusChanged(kind: 'focus' | 'blur'): void {
    const before = focused
    if ((kind === 'focus') === (before === this) || (kind === 'focus' && !this.#visible)) return
    focused = kind === 'focus' ? this : null
    // Focusing a headless window doesn't blur the others, so the previous one is minimised. It loses the
    // focus and is still drawn, but only once a second; a click restores it.
    if (headless && kind === 'focus') {
      if (before) before.#unfocus()
      this.webContents.do(async pane => {
        if (focused === this && this.#state === 'normal') await setWindowState(pane, 'normal')
      })
    }
    this.emit(kind)
  }

  #unfocus(): void {
    if (focused === this) focused = null
    this.emit('blur')
    this.webContents.do(async pane => {
      await setWindowState(pane, 'normal')
      await setWindowState(pane, 'minimized')
    })
  }

  #moved(to: Rectangle): void {
    const from = this.#bounds
    this.#bounds = to
    if (from.width !== to.width || from.height !== to.height) this.emit('resize')
    if (from.x !== to.x || from.y !== to.y) this.emit('move')
  }

  #closed(): void {
    if (this.#gone) return
    this.#gone = true
    all.delete(this)
    if (focused === this) focused = null
    this.webContents.destroy()
    this.emit('closed')
    windowEvents.emit('closed')
  }
}

async function shape({ page, cdp, windowId }: Pane, { x, y, width, height }: Rectangle): Promise<void> {
  if (headless) return page.setViewportSize({ width, height })
  await cdp.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, width, height } })
}

function setWindowState({ cdp, windowId }: Pane, windowState: WindowState) {
  return cdp.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
}
