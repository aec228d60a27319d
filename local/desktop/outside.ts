// Everything outside the app, which neither Linux nor a test has: actions of the user, the system and the
// network. Tests use it as `desktop` inside the main process; developers use the desk window.
import { EventEmitter } from 'node:events'
import type { Menu, MenuItem } from './menu.ts'
import type { Notification } from './notification.ts'
import type { Tray } from './tray.ts'

export interface Asked {
  kind: 'open' | 'save' | 'message' | 'error'
  /** On macOS, a dialog without a parent window stops the main process until it is answered. */
  hasParent?: boolean
  title?: string
  message?: string
  detail?: string
  buttons?: string[]
  defaultPath?: string
  filters?: { name: string; extensions: string[] }[]
  properties?: string[]
}
export interface Answer {
  canceled?: boolean
  filePaths?: string[]
  filePath?: string
  response?: number
  checkboxChecked?: boolean
}
export interface Front {
  appId: string
  appName: string
  title: string | null
  url: string | null
  browser: boolean
}

class Desktop extends EventEmitter {
  // ---- what the app shows outside its windows
  readonly trays = new Set<Tray>()
  readonly notifications: Notification[] = []
  /** Addresses and paths opened in other apps, oldest first. */
  readonly opened: string[] = []
  /** The last text that the app itself copied. */
  copied = ''
  /** Programs that the app started, each with its arguments. */
  readonly programs: string[][] = []
  /** How often the app has started the activity probe. */
  probes = 0
  /** Every dialog so far. */
  readonly dialogs: Asked[] = []
  readonly shortcuts = new Map<string, () => void>()
  /** The open context or tray menu, if any. */
  menu: Menu | null = null

  // ---- the state of the system
  /** Prepared answers for the next dialogs; without one, a test's dialog is cancelled. */
  readonly answers: (Answer | Promise<Answer>)[] = []
  /** Accelerators that another program has registered. */
  readonly takenShortcuts = new Set<string>()
  pointer = { x: 960, y: 540 }
  /** The app and document in front, outside this app. */
  front: Front = { appId: 'com.apple.finder', appName: 'Finder', title: null, url: null, browser: false }
  /** Seconds since the last keyboard or mouse input. */
  idleSeconds = 0
  locked = false
  /** The system's own colour scheme. */
  #dark = false
  /** Whether macOS lets the app read other apps' windows. */
  accessibilityTrusted = true
  /** The answer of `shell.openPath`: an error message, or '' for success. */
  openFailure = ''
  /** The release in the updater's feed. */
  release: { version: string; failure?: string } | null = null

  /** Presses a global shortcut; false when the app has not registered it. */
  press(accelerator: string): boolean {
    const action = this.shortcuts.get(accelerator)
    action?.()
    return action !== undefined
  }

  /** Chooses an entry of the open menu, by its label and those of its parent entries. */
  choose(...labels: string[]): void {
    const menu = this.menu
    if (!menu) throw new Error('No menu is open.')
    let items = menu.items
    let found: MenuItem | undefined
    for (const label of labels) {
      found = items.find(item => item.label === label)
      if (!found) {
        throw new Error(`No entry "${label}" among: ${items.map(item => item.label || '—').join(', ')}`)
      }
      items = found.submenu?.items ?? []
    }
    if (!found?.enabled) throw new Error(`"${labels.at(-1)}" is disabled.`)
    menu.closePopup()
    found.click()
  }

  get dark(): boolean {
    return this.#dark
  }
  set dark(dark: boolean) {
    if (dark === this.#dark) return
    this.#dark = dark
    this.emit('dark')
  }
}

export const desktop = new Desktop()
