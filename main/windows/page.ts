import { join } from 'node:path'
import type { BrowserWindow, WebContents } from 'electron'

const RELOAD_MS = 60_000
const loaded = new WeakSet<WebContents>()

/** Whether a page can answer: it has loaded and hasn't crashed since. */
export const isThere = (page: WebContents): boolean => loaded.has(page)

/** Loads the page that every window shows; `hash` chooses what it mounts. Navigation to other pages is blocked. */
export function loadRenderer(window: BrowserWindow, hash?: 'capture' | 'floating'): void {
  const page = window.webContents
  page.on('will-navigate', event => event.preventDefault())
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  const load = () => {
    if (window.isDestroyed()) return
    window.loadFile(join(import.meta.dirname, '../renderer/index.html'), { hash }).catch(() => {})
  }
  reviveAfterCrash(page, load)
  load()
}

/** Reloads a crashed page, at most once a minute. */
function reviveAfterCrash(page: WebContents, load: () => void): void {
  let revivedAt = Number.NEGATIVE_INFINITY
  let timer: NodeJS.Timeout | undefined
  page.on('render-process-gone', () => {
    loaded.delete(page)
    clearTimeout(timer)
    const wait = Math.max(0, revivedAt + RELOAD_MS - performance.now())
    timer = setTimeout(() => {
      revivedAt = performance.now()
      load()
    }, wait)
  })
  page.on('did-finish-load', () => loaded.add(page))
  page.once('destroyed', () => clearTimeout(timer))
}

/** Runs `work` once the window's page can receive messages: now, or after it has loaded. */
export function whenLoaded(window: BrowserWindow, work: () => void): void {
  const page = window.webContents
  if (!page.isLoadingMainFrame()) {
    work()
    return
  }
  page.once('did-finish-load', () => {
    if (!window.isDestroyed()) work()
  })
}
