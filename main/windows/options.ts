import type { BrowserWindowConstructorOptions } from 'electron'

export const CAPTURE_SIZE = { width: 520, height: 104 }
export const CAPTURE_EXPANDED = { width: 520, height: 460 }

export const captureShortcut = (platform: NodeJS.Platform = process.platform): string =>
  platform === 'win32' ? 'Control+Alt+Shift+Space' : 'CommandOrControl+Shift+Space'

export const mainWindowOptions = (
  platform: NodeJS.Platform = process.platform,
): BrowserWindowConstructorOptions =>
  platform === 'win32' ? {} : { titleBarStyle: 'hidden', trafficLightPosition: { x: 18, y: 18 } }

/** For windows above other apps: on macOS in every Space, and over full-screen apps. */
export const captureWindowOptions = (
  platform: NodeJS.Platform = process.platform,
): BrowserWindowConstructorOptions => (platform === 'win32' ? { skipTaskbar: true } : { type: 'panel' })
