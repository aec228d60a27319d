// A small app for the tests of the stand-in for Electron.
import { join } from 'node:path'
import {
  app,
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  dialog,
  globalShortcut,
  ipcMain,
  powerMonitor,
} from 'electron'

app.setPath('userData', process.env.ORVANEL_USER_DATA ?? '')
app.commandLine.appendSwitch('lang', 'ko')

const seen: string[] = []
let unsaved = false

function open(hash: string, options: BrowserWindowConstructorOptions): BrowserWindow {
  const window = new BrowserWindow({
    ...options,
    webPreferences: {
      preload: join(import.meta.dirname, 'preload.cjs'),
      partition: process.env.PARTITION ?? 'persist:a',
    },
  })
  window.on('focus', () => seen.push(`${hash} focus`))
  window.on('blur', () => seen.push(`${hash} blur`))
  void window.loadFile(join(import.meta.dirname, 'index.html'), { hash })
  return window
}

if (app.requestSingleInstanceLock()) {
  app.on('second-instance', (_event, argv) => seen.push(`second ${argv.at(-1)}`))
  await app.whenReady()
  const main = open('main', { width: 900, height: 600 })
  const panel = open('panel', { width: 420, height: 180, show: false })
  main.on('close', event => {
    if (unsaved) event.preventDefault()
  })
  main.on('closed', () => app.quit())
  globalShortcut.register('Alt+Space', () => panel.show())
  powerMonitor.on('lock-screen', () => main.webContents.send('locked'))

  ipcMain.handle('echo', (_event, ...args) => args)
  ipcMain.handle('fail', () => {
    throw new Error('저장하지 못했습니다')
  })
  ipcMain.handle('seen', () => seen)
  ipcMain.handle('unsaved', (_event, on: boolean) => {
    unsaved = on
  })
  ipcMain.handle('burst', ({ sender }, count: number) => {
    for (let i = 0; i < count; i++) sender.send('tick', i)
  })
  ipcMain.handle('choose', async () => {
    const { filePaths } = await dialog.showOpenDialog(main, { properties: ['openFile'] })
    return filePaths
  })
} else app.quit()
