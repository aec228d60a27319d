// The small system services; their answers come from `desktop`.
import { spawn } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { headless, openPane, screenSize } from './chromium.ts'
import { desktop } from './outside.ts'
import { paths } from './paths.ts'
import type { Rectangle } from './window.ts'

export const globalShortcut = {
  register(accelerator: string, action: () => void): boolean {
    if (desktop.takenShortcuts.has(accelerator) || desktop.shortcuts.has(accelerator)) return false
    desktop.shortcuts.set(accelerator, action)
    return true
  },
  unregisterAll: (): void => desktop.shortcuts.clear(),
}

/** The app only writes to it; a test can read it. Pages use Chromium's own clipboard. */
export const clipboard = {
  writeText(text: string): void {
    desktop.copied = text
  },
}

/** Emits "lock-screen", "unlock-screen", "suspend" and "resume" when a test or the desk window triggers them. */
class PowerMonitor extends EventEmitter {
  constructor() {
    super()
    this.on('lock-screen', () => {
      desktop.locked = true
    })
    this.on('unlock-screen', () => {
      desktop.locked = false
    })
  }
  getSystemIdleState(threshold: number): 'active' | 'idle' | 'locked' | 'unknown' {
    if (desktop.locked) return 'locked'
    return desktop.idleSeconds >= threshold ? 'idle' : 'active'
  }
  getSystemIdleTime(): number {
    return desktop.idleSeconds
  }
}
export const powerMonitor = new PowerMonitor()

export interface Point {
  x: number
  y: number
}
export interface Display {
  id: number
  bounds: Rectangle
  workArea: Rectangle
  workAreaSize: { width: number; height: number }
  size: { width: number; height: number }
  scaleFactor: number
}
class Screen extends EventEmitter {
  getPrimaryDisplay(): Display {
    const area = { x: 0, y: 0, ...screenSize }
    return { id: 1, bounds: area, workArea: area, workAreaSize: screenSize, size: screenSize, scaleFactor: 1 }
  }
  getAllDisplays(): Display[] {
    return [this.getPrimaryDisplay()]
  }
  getDisplayNearestPoint(_point: Point): Display {
    return this.getPrimaryDisplay()
  }
  getDisplayMatching(_rectangle: Rectangle): Display {
    return this.getPrimaryDisplay()
  }
  getCursorScreenPoint(): Point {
    return desktop.pointer
  }
}
export const screen = new Screen()

/** Encrypts with a key in this data folder, which replaces the system's key store. */
export const safeStorage = {
  isEncryptionAvailable: (): boolean => true,
  encryptString(text: string): Buffer {
    const iv = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', key(), iv)
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([iv, cipher.getAuthTag(), body])
  },
  decryptString(encrypted: Buffer): string {
    const decipher = createDecipheriv('aes-256-gcm', key(), encrypted.subarray(0, 12))
    decipher.setAuthTag(encrypted.subarray(12, 28))
    return decipher.update(encrypted.subarray(28), undefined, 'utf8') + decipher.final('utf8')
  },
}

function key(): Buffer {
  const file = join(paths.userData, 'key-ring')
  try {
    return readFileSync(file)
  } catch {
    const fresh = randomBytes(32)
    mkdirSync(paths.userData, { recursive: true })
    writeFileSync(file, fresh, { mode: 0o600, flag: 'wx' })
    return fresh
  }
}

/** Opens things in other apps: recorded in tests, really opened for developers. */
export const shell = {
  async openExternal(url: string, _options?: { activate?: boolean }): Promise<void> {
    if (desktop.openFailure) throw new Error(desktop.openFailure)
    open(url)
  },
  async openPath(path: string): Promise<string> {
    if (!desktop.openFailure) open(path)
    return desktop.openFailure
  },
}

function open(target: string): void {
  desktop.opened.push(target)
  if (headless) {
    if (!process.env.DESKTOP_TEST && !process.env.VITEST) console.log(`To open: ${target}`)
    return
  }
  const failed = () => void openHere(target).catch(() => console.error(`Not opened: ${target}`))
  spawn('xdg-open', [target], { detached: true, stdio: 'ignore' })
    .on('error', failed)
    .on('exit', code => code && failed())
    .unref()
}

/** On a system without a default browser, the Chromium of the app's windows shows the page. */
async function openHere(target: string): Promise<void> {
  const { page } = await openPane({ x: 200, y: 80, width: 900, height: 700 })
  await page.goto(target)
}

class SystemPreferences extends EventEmitter {
  isTrustedAccessibilityClient(_prompt: boolean): boolean {
    return desktop.accessibilityTrusted
  }
}
export const systemPreferences = new SystemPreferences()
