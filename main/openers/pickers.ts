import { posix, win32 } from 'node:path'
import { type BrowserWindow, dialog, type OpenDialogOptions, type SaveDialogOptions } from 'electron'
import { t } from '#shared/language/translate.ts'
import { currentOs } from './current-os.ts'
import type { PickedResource } from './desktop.ts'
import { createResourceOpener } from './opener.ts'
import type { SystemOpener } from './system-opener.ts'

type Os = 'macos' | 'windows'

/** The system's own dialogs for choosing what a vesk opens. */
export function resourcePickers(
  getWindow: () => BrowserWindow | null,
  system: Pick<SystemOpener, 'selectedApp'> = createResourceOpener(),
  os: Os = currentOs(),
) {
  return {
    async app(): Promise<PickedResource | null> {
      const path = await choose(getWindow(), appPickerOptions(os))
      return path === null ? null : system.selectedApp(path)
    },
    async file(folder: boolean): Promise<PickedResource | null> {
      const path = await choose(getWindow(), filePickerOptions(folder, os))
      const { basename } = os === 'windows' ? win32 : posix
      return path === null ? null : { kind: 'file', target: path, label: basename(path) }
    },
  }
}

/** The path the user chose, or null. */
export async function choose(
  window: BrowserWindow | null,
  options: OpenDialogOptions,
): Promise<string | null> {
  const { canceled, filePaths } = await (window
    ? dialog.showOpenDialog(window, options)
    : dialog.showOpenDialog(options))
  return canceled ? null : (filePaths[0] ?? null)
}

/** Where the user wants a file saved, or null. */
export async function chooseSavePath(
  window: BrowserWindow | null,
  options: SaveDialogOptions,
): Promise<string | null> {
  const { canceled, filePath } = await (window
    ? dialog.showSaveDialog(window, options)
    : dialog.showSaveDialog(options))
  return canceled || !filePath ? null : filePath
}

export function appPickerOptions(os: Os): OpenDialogOptions {
  const onMac = os === 'macos'
  return {
    title: t('picker.app'),
    defaultPath: onMac ? '/Applications' : process.env.ProgramFiles,
    properties: ['openFile'],
    filters: [{ name: 'Applications', extensions: [onMac ? 'app' : 'exe'] }],
  }
}

export function filePickerOptions(folder: boolean, os: Os): OpenDialogOptions {
  if (folder) return { title: t('picker.folder'), properties: ['openDirectory'] }
  if (os === 'windows') return { title: t('picker.file'), properties: ['openFile'] }
  // A document on macOS may be a folder (a package): without the last property, the dialog couldn't choose
  // files in it.
  return {
    title: t('picker.fileOrFolder'),
    properties: ['openFile', 'openDirectory', 'treatPackageAsDirectory'],
  }
}
