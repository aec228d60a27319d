// Loaded into Electron before the app: connects it to the process of `npm start`, where the local cloud runs.
const { rmSync } = require('node:fs')
const { join } = require('node:path')
const { app, Notification, shell } = require('electron')

if (process.send) {
  // If Electron restarted by itself, the app would have no local cloud.
  app.relaunch = () => {
    process.send('relaunch')
  }
  process.on('message', message => {
    if (message === 'quit') app.quit()
  })
  // The cloud has ended, and a program that takes its ports next could ask the app for its tokens.
  process.on('disconnect', () => app.quit())
  process.channel?.unref()
}

if (process.platform === 'win32') {
  // Windows shows notifications only for apps in the Start menu, and needs a moment to notice a new one.
  // Electron adds itself at this call, after the app has set its id.
  app.once('browser-window-created', () => Notification.isSupported())
  // Removed again: opened from there, Electron would show an empty window.
  app.on('quit', () => {
    const link = join(app.getPath('appData'), 'Microsoft/Windows/Start Menu/Programs/Electron.lnk')
    try {
      if (shell.readShortcutLink(link).target === process.execPath) rmSync(link)
    } catch {
      // There is no such link.
    }
  })
}
