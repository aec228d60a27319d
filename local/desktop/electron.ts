// The stand-in for the module "electron".
export { app } from './app.ts'
export {
  dialog,
  type MessageBoxOptions,
  type MessageBoxReturnValue,
  type OpenDialogOptions,
  type OpenDialogReturnValue,
  type SaveDialogOptions,
  type SaveDialogReturnValue,
} from './dialog.ts'
export type { Preventable as Event } from './events.ts'
export { type NativeImage, nativeImage, type Size } from './images.ts'
export { type IpcMainEvent, type IpcMainInvokeEvent, ipcMain } from './ipc.ts'
export { Menu, MenuItem, type MenuItemConstructorOptions, type PopupOptions } from './menu.ts'
export { Notification, type NotificationConstructorOptions } from './notification.ts'
export { desktop } from './outside.ts'
export { type Session, session } from './session.ts'
export {
  clipboard,
  type Display,
  globalShortcut,
  type Point,
  powerMonitor,
  safeStorage,
  screen,
  shell,
  systemPreferences,
} from './system.ts'
export { type NativeTheme, nativeTheme } from './theme.ts'
export { Tray } from './tray.ts'
export type {
  ContextMenuParams,
  HandlerDetails,
  Input,
  WebContents,
  WebFrameMain,
  WindowOpenHandlerResponse,
} from './web-contents.ts'
export {
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  type Rectangle,
  type WebPreferences,
} from './window.ts'

declare global {
  namespace NodeJS {
    interface Process {
      readonly resourcesPath: string
    }
  }
}
