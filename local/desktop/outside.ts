// The world outside the app, which neither Linux nor a test has: what a person, the system or the network does to it.
// Tests reach it as `desktop` from inside the main process; a person has the desk window.
import { EventEmitter } from 'node:events'
import type { Menu, MenuItem } from './menu.ts'
import type { Notification } from './notification.ts'
import type { Tray } from './tray.ts'

export interface Asked {
  kind: 'open' | 'save' | 'message' | 'error'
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
  /** Addresses and paths handed to the system, oldest first. */
  readonly opened: string[] = []
  /** The text that the app itself has copied last. */
  copied = ''
  /** Programs that the app has started, each with its arguments. */
  readonly programs: string[][] = []
  /** How often the app has started the probe that tells what is in front. */
  probes = 0
  /** Every dialog so far. */
  readonly dialogs: Asked[] = []
  readonly shortcuts = new Map<string, () => void>()
  /** The menu that is popped up, if one is. */
  menu: Menu | null = null

  // ---- what is there around the app
  /** Answers laid ready for the next dialogs; without one, a test's dialog is cancelled. */
  readonly answers: (Answer | Promise<Answer>)[] = []
  /** Accelerators that another program holds. */
  readonly takenShortcuts = new Set<string>()
  pointer = { x: 960, y: 540 }
  /** What the person works in, outside the app. */
  front: Front = { appId: 'com.apple.finder', appName: 'Finder', title: null, url: null, browser: false }
  /** Seconds since the last key or mouse movement. */
  idleSeconds = 0
  locked = false
  onBattery = false
  /** The system's own scheme, for apps that follow it. */
  #dark = false
  /** Whether macOS lets the app see other apps' windows. */
  accessibilityTrusted = true
  /** What `shell.openPath` answers: a text is its failure. */
  openFailure = ''
  /** The release that the updater's feed offers. */
  release: { version: string; failure?: string } | null = null

  /** Presses a global shortcut; false when the app has not registered it. */
  press(accelerator: string): boolean {
    const action = this.shortcuts.get(accelerator)
    action?.()
    return action !== undefined
  }

  /** Chooses an entry of the menu that is popped up, by the labels on the way to it. */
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
