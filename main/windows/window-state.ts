import { readFileSync, writeFileSync } from 'node:fs'
import type { BrowserWindow, Rectangle } from 'electron'

/** The last position and size of the main window, from `window-state.json`. */
export interface WindowState extends Rectangle {
  /** Windows only: the size without the frame, in the last normal state. */
  contentWidth?: number
  contentHeight?: number
  maximized: boolean
}

export interface WindowBounds {
  width: number
  height: number
  /** Absent if the system should place the window. */
  x?: number
  y?: number
  maximized: boolean
}

const FIRST_RUN = { width: 1180, height: 780 }
export const MIN = { width: 560, height: 360 }
const MARGIN = 60
const SAVE_DELAY_MS = 400
const OVERLAP = { width: 120, height: 60 }

export function readState(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return null
  }
}

/** The bounds of a new main window; `displays` are the work areas of all displays, `work` that of the primary one. */
export function resolveBounds(saved: unknown, displays: Rectangle[], work: Rectangle): WindowBounds {
  const { width, height, x, y, maximized } = fields(saved)
  if (!isSize(width) || !isSize(height)) {
    return {
      width: Math.min(FIRST_RUN.width, work.width - MARGIN),
      height: Math.min(FIRST_RUN.height, work.height - MARGIN),
      maximized: false,
    }
  }
  const size = {
    width: Math.round(Math.max(MIN.width, Math.min(width, work.width))),
    height: Math.round(Math.max(MIN.height, Math.min(height, work.height))),
  }
  const state = { ...size, maximized: maximized === true }
  if (!Number.isFinite(x) || !Number.isFinite(y)) return state
  const place = { x: x as number, y: y as number }
  const visible = displays.some(display => overlaps({ ...place, ...size }, display))
  return visible ? { ...state, x: Math.round(place.x), y: Math.round(place.y) } : state
}

/** Restores a window's content size on Windows, where the size of its frame may have changed. */
export function restoreWindowContent(window: BrowserWindow, saved: unknown, work: Rectangle): void {
  const { contentWidth, contentHeight } = fields(saved)
  if (!isSize(contentWidth) || !isSize(contentHeight)) return
  const frame = window.getBounds()
  const [innerWidth = frame.width, innerHeight = frame.height] = window.getContentSize()
  const limited = (size: number, min: number, max: number) => Math.round(Math.max(min, Math.min(size, max)))
  window.setContentSize(
    limited(contentWidth, MIN.width, work.width - (frame.width - innerWidth)),
    limited(contentHeight, MIN.height, work.height - (frame.height - innerHeight)),
  )
}

/** Saves the window's position and size, soon after every change and when it is closed. */
export function trackWindowState(window: BrowserWindow, file: string, platform = process.platform): void {
  const onWindows = platform === 'win32'
  let timer: NodeJS.Timeout | undefined
  let content: number[] = []
  let maximized = window.isMaximized()

  // On Windows, a minimised or full-screen window doesn't say which state it returns to.
  const remember = () => {
    if (!onWindows || window.isDestroyed() || window.isMinimized() || window.isFullScreen()) return
    maximized = window.isMaximized()
    if (!maximized) content = window.getContentSize()
  }
  const save = () => {
    clearTimeout(timer)
    if (window.isDestroyed()) return
    remember()
    const { x, y, width, height } = window.getNormalBounds()
    const [contentWidth, contentHeight] = content
    write(file, {
      x,
      y,
      width,
      height,
      ...(contentWidth && contentHeight ? { contentWidth, contentHeight } : {}),
      maximized: onWindows ? maximized : window.isMaximized(),
    })
  }
  const schedule = () => {
    remember()
    clearTimeout(timer)
    timer = setTimeout(save, SAVE_DELAY_MS)
  }

  remember()
  window.on('resize', schedule)
  window.on('move', schedule)
  if (onWindows) {
    window.on('maximize', schedule)
    window.on('unmaximize', schedule)
  }
  window.on('close', save)
  window.on('closed', () => clearTimeout(timer))
}

function write(file: string, state: WindowState): void {
  try {
    writeFileSync(file, JSON.stringify(state))
  } catch {
    // The next start uses the default position; nothing else needs the file.
  }
}

const fields = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? { ...value } : {}

const isSize = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 1

function overlaps(window: Rectangle, display: Rectangle): boolean {
  const shared = (a: number, aSize: number, b: number, bSize: number) =>
    Math.min(a + aSize, b + bSize) - Math.max(a, b)
  return (
    shared(window.x, window.width, display.x, display.width) >= OVERLAP.width &&
    shared(window.y, window.height, display.y, display.height) >= OVERLAP.height
  )
}
