import { join } from 'node:path'
import type { BrowserWindow, WebContents } from 'electron'

const RELOAD_MS = 60_000
const loaded = new WeakSet<WebContents>()

/** Whether a page can answer: it has loaded, and hasn't crashed since. */
export const isThere = (page: WebContents): boolean => loaded.has(page)

/** Loads the one page that every window shows; `hash` chooses what it mounts. The page can't lead anywhere else. */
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

/** Loads a crashed page again, at most once a minute. */
function reviveAfterCrash(page: WebContents, load: () => void): void {
  let revivedAt = Number.NEGATIVE_INFINITY
  let timer: NodeJS.Timeout | undefined
  page.on('render-process-gone', () => {
    loaded.delete(page)
    clearTimeout(timer)
    const wait = Math.max(0, revivedAt + RELOAD_MS - Date.now())
    timer = setTimeout(() => {
      revivedAt = Date.now()
      load()
    }, wait)
  })
  page.on('did-finish-load', () => loaded.add(page))
  page.once('destroyed', () => clearTimeout(timer))
}

/** Runs once the window's page can hear: at once, or when it has loaded. */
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
