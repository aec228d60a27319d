import { Menu, type MenuItemConstructorOptions } from 'electron'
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
  const own = Menu.buildFromTemplate([
    {
      id: 'settings',
      label: t('index.settings'),
      accelerator: 'CommandOrControl+,',
      click: showSettings,
    },
    updates,
    { type: 'separator' },
  ])
  const first = menu.items[0]?.submenu
  own.items.forEach((item, index) => {
    first?.insert((onMac ? 2 : 0) + index, item)
  })
  // Zooming in needs Shift on many keyboards; this is the same key without it.
  const zoomIn = Menu.buildFromTemplate([
    { role: 'zoomIn', accelerator: 'CommandOrControl+=', visible: false, acceleratorWorksWhenHidden: true },
  ])
  const view = menu.items.find(({ role }) => role?.toLowerCase() === 'viewmenu')?.submenu
  if (zoomIn.items[0]) view?.append(zoomIn.items[0])
  Menu.setApplicationMenu(menu)
}
