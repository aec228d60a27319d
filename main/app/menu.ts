import { app, BrowserWindow, Menu, type MenuItemConstructorOptions } from 'electron'
import { type MessageKey, t } from '#shared/language/translate.ts'

type Entry = MenuItemConstructorOptions
type MenuText<Key> = Key extends `menu.${infer Name}` ? Name : never
type Role = Extract<MenuText<MessageKey>, Entry['role']>

const separator: Entry = { type: 'separator' }

/** A standard entry with a translated label: Electron's own are always in English. */
const standard = (role: Role, more: Entry = {}): Entry => ({ role, label: t(`menu.${role}`), ...more })

/** The system's standard menus, with the settings and the updater in the first one. */
export function setApplicationMenu(
  showSettings: () => void,
  updates: Entry,
  platform: NodeJS.Platform = process.platform,
): void {
  const onMac = platform === 'darwin'
  const own: Entry[] = [
    { id: 'settings', label: t('index.settings'), accelerator: 'CommandOrControl+,', click: showSettings },
    updates,
    separator,
  ]
  const appMenu: Entry = {
    role: 'appMenu',
    submenu: [
      standard('about'),
      separator,
      ...own,
      standard('services'),
      separator,
      standard('hide'),
      standard('hideOthers'),
      standard('unhide'),
      separator,
      standard('quit'),
    ],
  }
  const menus = [
    standard('fileMenu', {
      submenu: onMac ? [standard('close')] : [...own, standard('quit', { label: t('menu.exit') })],
    }),
    standard('editMenu', { submenu: editEntries(onMac) }),
    standard('viewMenu', { submenu: viewEntries() }),
    standard('windowMenu', {
      submenu: [
        standard('minimize'),
        // Elsewhere, Electron does nothing for "zoom".
        ...(onMac ? [standard('zoom'), separator, standard('front')] : [standard('close')]),
      ],
    }),
  ]
  Menu.setApplicationMenu(Menu.buildFromTemplate(onMac ? [appMenu, ...menus] : menus))
}

const editEntries = (onMac: boolean): Entry[] => [
  step('undo', 'CommandOrControl+Z'),
  step('redo', onMac ? 'Shift+Command+Z' : 'Control+Y'),
  separator,
  standard('cut'),
  standard('copy'),
  standard('paste'),
  ...(onMac
    ? [
        standard('pasteAndMatchStyle'),
        standard('delete'),
        standard('selectAll'),
        separator,
        {
          label: t('menu.substitutions'),
          submenu: [
            standard('showSubstitutions'),
            separator,
            standard('toggleSmartQuotes'),
            standard('toggleSmartDashes'),
            standard('toggleTextReplacement'),
          ],
        },
        { label: t('menu.speech'), submenu: [standard('startSpeaking'), standard('stopSpeaking')] },
      ]
    : [standard('delete'), separator, standard('selectAll')]),
]

/** Undo and Redo are sent to the page, since Chromium's own undo doesn't know what the editor has pasted. */
const step = (name: 'undo' | 'redo', accelerator: string): Entry => ({
  label: t(`menu.${name}`),
  accelerator,
  // On Windows, the menu would handle the keys before the page gets them.
  registerAccelerator: false,
  click: () => BrowserWindow.getFocusedWindow()?.webContents.send('edit:step', name),
})

function viewEntries(): Entry[] {
  // A reload would lose unsaved input. Developers keep it.
  const forDevelopers: Entry[] = app.isPackaged
    ? []
    : [{ role: 'reload' }, { role: 'forceReload' }, { role: 'toggleDevTools' }, separator]
  return [
    ...forDevelopers,
    standard('resetZoom'),
    standard('zoomIn'),
    standard('zoomOut'),
    // Zooming in needs Shift on many keyboards; this accelerator works without it.
    standard('zoomIn', { accelerator: 'CommandOrControl+=', visible: false }),
    separator,
    standard('togglefullscreen'),
  ]
}
