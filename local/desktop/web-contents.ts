import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { dirname, resolve, sep } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Route } from 'playwright-core'
import { headless, openPane, type Pane, startChromium } from './chromium.ts'
import { makeCodec, pieces } from './codec.ts'
import { type Args, Preventable } from './events.ts'
import { ipcMain } from './ipc.ts'
import { Notification } from './notification.ts'
import { pageSource } from './page.ts'
import { posed } from './pose.ts'
import type { Session } from './session.ts'
import { zoomPage } from './zoom.ts'

export interface WebFrameMain {
  url: string
}
export interface Input {
  type: 'keyDown'
  key: string
  code: string
  shift: boolean
  control: boolean
  alt: boolean
  meta: boolean
}
export interface ContextMenuParams {
  x: number
  y: number
  linkURL: string
  selectionText: string
  isEditable: boolean
  misspelledWord: string
  dictionarySuggestions: string[]
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean }
}
export interface HandlerDetails {
  url: string
}
export type WindowOpenHandlerResponse = { action: 'deny' | 'allow' }

/** Events from a page to its window. */
export interface Frame {
  opened(pane: Pane): Promise<void>
  focusChanged(kind: 'focus' | 'blur'): void
  moved(to: { x: number; y: number; width: number; height: number }): void
  closeAsked(): void
  closed(): void
  bounds(): { x: number; y: number; width: number; height: number }
}

const codec = makeCodec()
let count = 0

/** A window's page. Every command for it goes through one queue, so that the app needn't wait. */
export class WebContents extends EventEmitter {
  readonly id: number
  readonly mainFrame: WebFrameMain = { url: '' }
  readonly session: Session
  readonly #preload: string
  readonly #frame: Frame
  #pane: Pane | undefined
  #queue: Promise<unknown> = Promise.resolve()
  #gone = false
  #crashed = false
  #loading = false
  #navigating = false
  #last: [url: string, shown: string] = ['', '']
  /** The folder from which the page may load files, and the server of a development build. */
  #root = ''
  #server = ''
  #zoom = 0
  #openHandler: (details: HandlerDetails) => WindowOpenHandlerResponse = () => ({ action: 'deny' })

  constructor(frame: Frame, session: Session, preload = '') {
    super()
    count += 1
    this.id = count
    this.#frame = frame
    this.session = session
    this.#preload = preload
  }

  isDestroyed(): boolean {
    return this.#gone
  }
  isLoadingMainFrame(): boolean {
    return this.#loading
  }
  getURL(): string {
    return this.mainFrame.url
  }
  setWindowOpenHandler(handler: (details: HandlerDetails) => WindowOpenHandlerResponse): void {
    this.#openHandler = handler
  }

  send(channel: string, ...args: Args): void {
    this.#post(codec.encode(['event', channel, args]))
  }

  reload(): void {
    if (this.#last[0]) void this.#go(...this.#last)
  }

  /** Electron's zoom levels: each is 20 % larger than the one before. */
  setZoomLevel(level: number): void {
    this.#zoom = level
    this.do(pane => zoomPage(pane, 1.2 ** level))
  }
  getZoomLevel(): number {
    return this.#zoom
  }

  /** Replaces the selected word. */
  replaceMisspelling(word: string): void {
    this.do(({ cdp }) => cdp.send('Input.insertText', { text: word }))
  }

  undo(): void {
    this.edit('undo')
  }
  redo(): void {
    this.edit('redo')
  }

  openDevTools(): void {
    console.error('[desktop] The developer tools are those of Electron; here, look at the page from a test.')
  }

  // ---- not part of Electron

  /** Runs one of Chromium's editing commands, for the standard menu entries: "copy", "undo" … */
  edit(command: string): void {
    this.do(({ cdp }) => cdp.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }))
  }

  /** The zoom fixes a headless page's size, so it is applied again after the window was resized. */
  keepZoom(): void {
    if (headless && this.#zoom !== 0) this.setZoomLevel(this.#zoom)
  }

  /** Runs a command after all earlier ones; none of them runs once the window is closed. */
  do(step: (pane: Pane) => Promise<unknown>): void {
    this.#step(step).catch(error => this.#failed(error))
  }

  #step(step: (pane: Pane) => Promise<unknown>): Promise<void> {
    const done = this.#queue.then(async () => {
      if (!this.#gone && this.#pane) await step(this.#pane)
    })
    this.#queue = done.catch(() => {})
    return done
  }

  open(): void {
    // Without a browser no window can open, and the app reports that once.
    this.#queue = startChromium().then(
      () => this.#open().catch(error => this.#failed(error)),
      () => {},
    )
  }

  destroy(): void {
    if (this.#gone) return
    this.#gone = true
    this.emit('destroyed')
    void this.#pane?.page.close().catch(() => {})
  }

  loadFile(file: string, hash = ''): Promise<void> {
    const path = resolve(file)
    this.#root = dirname(path)
    const tail = hash && `#${hash}`
    return this.#go(
      `${this.session.origin}${path.slice(this.#root.length)}${tail}`,
      pathToFileURL(path).href + tail,
    )
  }

  loadURL(url: string): Promise<void> {
    this.#server = new URL(url).origin
    return this.#go(url, url)
  }

  async #open(): Promise<void> {
    const pane = await openPane(this.#frame.bounds())
    this.#pane = pane
    const { page, cdp } = pane
    page.on('close', () => {
      if (this.#pane === pane) this.#frame.closed()
    })
    if (this.#gone) return page.close()
    page.on('crash', () => {
      this.#crashed = true
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 })
    })
    page.on('dialog', dialog => {
      if (dialog.type() !== 'beforeunload') return // alert and confirm are left to the user or the test
      if (this.#navigating) return void dialog.accept()
      void dialog.dismiss()
      this.#frame.closeAsked()
    })
    page.on('load', () => this.#loaded(pane))
    page.on('framenavigated', frame => {
      if (frame === page.mainFrame()) void this.trueFocus().catch(() => {})
    })
    let part = ''
    cdp.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== '__desktopOut') return
      part += payload.slice(1)
      if (payload[0] === '+') return
      const frame = codec.decode(part) as [string, ...Args]
      part = ''
      void this.#heard(frame)
    })
    const preload = this.#preload && posed(readFileSync(this.#preload, 'utf8'))
    await Promise.all([
      // A binding is lost at the next navigation unless Runtime is enabled in the same session.
      cdp.send('Runtime.enable').then(() => cdp.send('Runtime.addBinding', { name: '__desktopOut' })),
      page.addInitScript({ content: pageSource(preload, !headless) }),
      page.route('**/*', route => this.#serve(route)),
      this.session.prepare(),
      this.#frame.opened(pane),
    ])
    await this.trueFocus()
  }

  /** Undoes Playwright's emulation, which makes every new document believe that it has the focus. */
  async trueFocus(): Promise<void> {
    if (!this.#pane) return
    const { cdp } = this.#pane
    await cdp.send('Emulation.setFocusEmulationEnabled', { enabled: false })
    const { result } = await cdp.send('Runtime.evaluate', { expression: 'document.hasFocus()' })
    this.#frame.focusChanged(result.value ? 'focus' : 'blur')
  }

  #loaded({ cdp }: Pane): void {
    this.#loading = false
    this.#navigating = false
    // Without a user gesture Chromium skips `beforeunload`, and the app couldn't prevent the window from closing.
    void cdp.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})
    // Or the mouse's back button would lead to the empty page with which the window has opened.
    void cdp.send('Page.resetNavigationHistory').catch(() => {})
    this.emit('ready-to-show')
    this.emit('did-finish-load')
    this.emit('did-stop-loading')
  }

  #go(url: string, shown: string): Promise<void> {
    this.#loading = true
    this.mainFrame.url = shown
    this.emit('did-start-loading')
    const loaded = new Promise<void>(done => {
      this.once('did-finish-load', done)
      this.once('destroyed', done)
    })
    const opened = this.#step(async old => {
      if (this.#crashed) {
        // Playwright can't use a crashed page any more, so the window gets a new one.
        this.#crashed = false
        await this.#open()
        void old.page.close().catch(() => {})
      }
      this.#navigating = true
      this.#last = [url, shown]
      await this.#pane?.page.goto(url, { waitUntil: 'commit' })
    }).then(() => loaded)
    // As in Electron, a load that fails, for example because its window closes, is an error only for a caller
    // that awaits it.
    opened.catch(() => {})
    return opened
  }

  /** Pages load from the app's folder only; everything else is refused. */
  async #serve(route: Route): Promise<void> {
    const request = route.request()
    const url = new URL(request.url())
    if (request.isNavigationRequest() && !this.#navigating) {
      const event = Object.assign(new Preventable(), {
        url: url.href,
        isMainFrame: !request.frame().parentFrame(),
      })
      if (event.isMainFrame) this.emit('will-navigate', event, url.href)
      if (event.defaultPrevented) return route.abort('aborted')
    }
    if (url.origin === this.#server) return route.continue()
    const path = resolve(this.#root, `.${decodeURIComponent(url.pathname)}`)
    if (this.#root && url.origin === this.session.origin && path.startsWith(this.#root + sep)) {
      return route.fulfill({ path }).catch(() => route.fulfill({ status: 404 }))
    }
    return route.abort('internetdisconnected')
  }

  async #heard([kind, ...rest]: [string, ...Args]): Promise<void> {
    if (this.#gone) return
    const event = { sender: this as WebContents, senderFrame: this.mainFrame }
    if (kind === 'focus' || kind === 'blur') this.#frame.focusChanged(kind)
    else if (kind === 'bounds') this.#frame.moved(rest[0])
    else if (kind === 'notify') new Notification(rest[0]).show()
    else if (kind === 'open') this.#openHandler({ url: rest[0] })
    else if (kind === 'context-menu') this.emit('context-menu', new Preventable(), rest[0])
    else if (kind === 'key')
      this.emit('before-input-event', new Preventable(), { type: 'keyDown', ...rest[0] })
    else if (kind === 'send') {
      const reply = (channel: string, ...args: Args) => this.send(channel, ...args)
      ipcMain.emit(rest[0], { ...event, reply }, ...rest[1])
    } else if (kind === 'invoke') {
      const [id, channel, args] = rest
      try {
        this.#post(codec.encode(['value', id, await ipcMain.answer(channel, event, args)]))
      } catch (error) {
        this.#post(codec.encode(['error', id, `Error invoking remote method '${channel}': ${error}`]))
      }
    }
  }

  #post(text: string): void {
    this.do(async ({ cdp }) => {
      for (const piece of pieces(text)) {
        const expression = `globalThis.__desktopIn?.(${JSON.stringify(piece)})`
        const sent = cdp.send('Runtime.evaluate', { expression }).catch(() => {})
        // Electron passes a long message to a page very fast. Here it takes a while, so frames can be drawn
        // in between.
        if (piece[0] === '+') await sent
      }
    })
  }

  #failed(error: unknown): void {
    if (!this.#gone) console.error('[desktop]', error instanceof Error ? error.message : error)
  }
}
