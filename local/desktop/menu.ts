import { EventEmitter } from 'node:events'
import { desktop } from './outside.ts'
import { posedPlatform } from './pose.ts'
import type { Input } from './web-contents.ts'
import { BrowserWindow, windowEvents } from './window.ts'

export interface MenuItemConstructorOptions {
  id?: string
  label?: string
  sublabel?: string
  toolTip?: string
  role?: string
  type?: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  accelerator?: string
  enabled?: boolean
  visible?: boolean
  checked?: boolean
  acceleratorWorksWhenHidden?: boolean
  registerAccelerator?: boolean
  submenu?: MenuItemConstructorOptions[] | Menu
  click?: (item: MenuItem, window: BrowserWindow | undefined, event: object) => void
}
export interface PopupOptions {
  window?: BrowserWindow
  x?: number
  y?: number
  callback?: () => void
}

const isMac = posedPlatform === 'darwin'

export class MenuItem {
  id: string
  label: string
  sublabel: string
  toolTip: string
  role: string | undefined
  type: NonNullable<MenuItemConstructorOptions['type']>
  accelerator: string | undefined
  registerAccelerator: boolean
  enabled: boolean
  visible: boolean
  checked: boolean
  submenu: Menu | undefined
  /** Set when the item is added to a menu: choosing a radio entry clears its group. */
  menu: Menu | undefined
  readonly #click: MenuItemConstructorOptions['click']

  constructor(options: MenuItemConstructorOptions) {
    const role = options.role ? ROLES[options.role.toLowerCase()] : undefined
    const submenu = options.submenu ?? role?.submenu
    this.id = options.id ?? ''
    this.label = options.label ?? role?.label ?? ''
    this.sublabel = options.sublabel ?? ''
    this.toolTip = options.toolTip ?? ''
    this.role = options.role
    this.type = options.type ?? (submenu ? 'submenu' : 'normal')
    this.accelerator = options.accelerator ?? role?.accelerator
    this.registerAccelerator = options.registerAccelerator ?? true
    this.enabled = options.enabled ?? true
    this.visible = options.visible ?? true
    this.checked = options.checked ?? false
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : submenu
    this.#click = options.click ?? role?.click
  }

  /** Whether choosing it has an effect in this stand-in. */
  get acts(): boolean {
    return this.#click !== undefined
  }

  click(event: object = {}, window: BrowserWindow | null = BrowserWindow.getFocusedWindow()): void {
    if (this.type === 'checkbox') this.checked = !this.checked
    if (this.type === 'radio') {
      for (const neighbour of this.menu?.radioGroup(this) ?? []) neighbour.checked = neighbour === this
    }
    this.#click?.(this, window ?? undefined, event)
  }
}

export class Menu extends EventEmitter {
  static #application: Menu | null = null
  static setApplicationMenu(menu: Menu | null): void {
    Menu.#application = menu
  }
  static getApplicationMenu(): Menu | null {
    return Menu.#application
  }
  static buildFromTemplate(template: MenuItemConstructorOptions[]): Menu {
    const menu = new Menu()
    for (const options of template) {
      const item = new MenuItem(options)
      item.menu = menu
      menu.items.push(item)
    }
    return menu
  }

  readonly items: MenuItem[] = []
  #closed: (() => void) | undefined

  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id)
      if (found) return found
    }
    return null
  }

  popup({ callback }: PopupOptions = {}): void {
    desktop.menu?.closePopup()
    desktop.menu = this
    this.#closed = callback
    this.emit('menu-will-show', {})
  }
  closePopup(): void {
    if (desktop.menu !== this) return
    desktop.menu = null
    this.emit('menu-will-close', {})
    this.#closed?.()
  }

  /** The group of consecutive radio entries that contains this one. */
  radioGroup(item: MenuItem): MenuItem[] {
    let first = this.items.indexOf(item)
    let last = first
    while (this.items[first - 1]?.type === 'radio') first -= 1
    while (this.items[last + 1]?.type === 'radio') last += 1
    return this.items.slice(first, last + 1)
  }
}

/** The application menu gets the keys that the page hasn't handled. */
windowEvents.on('created', (window: BrowserWindow) => {
  window.webContents.on('before-input-event', (_event, input: Input) => {
    const item = findByKeys(Menu.getApplicationMenu(), input)
    if (item?.enabled) item.click({}, window)
  })
})

function findByKeys(menu: Menu | null | undefined, input: Input): MenuItem | undefined {
  for (const item of menu?.items ?? []) {
    if (item.accelerator && item.registerAccelerator && matches(item.accelerator, input)) return item
    const found = findByKeys(item.submenu, input)
    if (found) return found
  }
  return undefined
}

const KEY_NAMES: Record<string, string> = { plus: '+', space: ' ', esc: 'escape', return: 'enter' }

/** "Command" also matches Control, since Linux has no Command key. */
function matches(accelerator: string, input: Input): boolean {
  const parts = accelerator.toLowerCase().split('+')
  const key = parts.pop() ?? ''
  const has = (...names: string[]) => parts.some(part => names.includes(part))
  const main = has('commandorcontrol', 'cmdorctrl', 'command', 'cmd', 'control', 'ctrl')
  return (
    (KEY_NAMES[key] ?? key) === input.key.toLowerCase() &&
    main === (input.control || input.meta) &&
    has('shift') === input.shift &&
    has('alt', 'option') === input.alt
  )
}

type Role = Pick<MenuItemConstructorOptions, 'label' | 'accelerator' | 'submenu' | 'click'>
const zoomBy =
  (step: number): MenuItemConstructorOptions['click'] =>
  (_item, window) => {
    const contents = window?.webContents
    contents?.setZoomLevel(step === 0 ? 0 : contents.getZoomLevel() + step)
  }

// No accelerator: Chromium handles these keys by itself.
const editing = (label: string, command: string): Role => ({
  label,
  click: (_item, window) => window?.webContents.edit(command),
})

const ROLES: Record<string, Role> = {
  about: { label: 'About Orvanel' },
  services: { label: 'Services', submenu: [] },
  hide: {
    label: 'Hide Orvanel',
    click: () => {
      for (const window of BrowserWindow.getAllWindows()) window.hide()
    },
  },
  hideothers: { label: 'Hide Others' },
  unhide: { label: 'Show All' },
  quit: {
    label: isMac ? 'Quit Orvanel' : 'Exit',
    accelerator: 'CommandOrControl+Q',
    click: () => windowEvents.emit('quit'),
  },
  undo: editing('Undo', 'undo'),
  redo: editing('Redo', 'redo'),
  cut: editing('Cut', 'cut'),
  copy: editing('Copy', 'copy'),
  paste: editing('Paste', 'paste'),
  pasteandmatchstyle: editing('Paste and Match Style', 'pasteAndMatchStyle'),
  delete: editing('Delete', 'delete'),
  selectall: editing('Select All', 'selectAll'),
  reload: { label: 'Reload', click: (_item, window) => window?.reload() },
  forcereload: { label: 'Force Reload', click: (_item, window) => window?.reload() },
  toggledevtools: {
    label: 'Toggle Developer Tools',
    click: (_item, window) => window?.webContents.openDevTools(),
  },
  resetzoom: { label: 'Actual Size', accelerator: 'CommandOrControl+0', click: zoomBy(0) },
  zoomin: { label: 'Zoom In', accelerator: 'CommandOrControl+Plus', click: zoomBy(0.5) },
  zoomout: { label: 'Zoom Out', accelerator: 'CommandOrControl+-', click: zoomBy(-0.5) },
  togglefullscreen: {
    label: 'Toggle Full Screen',
    click: (_item, window) => window?.setFullScreen(!window.isFullScreen()),
  },
  minimize: { label: 'Minimize', click: (_item, window) => window?.minimize() },
  zoom: { label: 'Zoom', click: (_item, window) => window?.maximize() },
  front: { label: 'Bring All to Front' },
  close: {
    label: 'Close Window',
    accelerator: 'CommandOrControl+W',
    click: (_item, window) => window?.close(),
  },
  appmenu: { label: 'Orvanel' },
}
