import { Menu, MenuItem, type MenuItemConstructorOptions } from 'electron'
import { t } from '#shared/language/translate.ts'

/** The system's standard menus, with the settings and the updater in the first one. */
export function setApplicationMenu(
  showSettings: () => void,
  updates: MenuItemConstructorOptions,
  platform: NodeJS.Platform = process.platform,
): void {
  const onMac = platform === 'darwin'
  const roles = ['fileMenu', 'editMenu', 'viewMenu', 'windowMenu'] as const
  const menu = Menu.buildFromTemplate([
    ...(onMac ? [{ role: 'appMenu' as const }] : []),
    ...roles.map(role => ({ role })),
  ])
  const own: MenuItemConstructorOptions[] = [
    { id: 'settings', label: t('index.settings'), accelerator: 'CommandOrControl+,', click: showSettings },
    updates,
    { type: 'separator' },
  ]
  const first = menu.items[0]?.submenu
  for (const [index, item] of own.entries()) first?.insert((onMac ? 2 : 0) + index, new MenuItem(item))
  // Zooming in needs Shift on many keyboards; this is the same key without it.
  const view = menu.items.find(({ role }) => role?.toLowerCase() === 'viewmenu')?.submenu
  view?.append(new MenuItem({ role: 'zoomIn', accelerator: 'CommandOrControl+=', visible: false }))
  Menu.setApplicationMenu(menu)
}
