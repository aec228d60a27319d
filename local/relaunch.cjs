// Loaded into Electron before the app: ties it to the process of `npm start`, where the local cloud runs.
const { rmSync } = require('node:fs')
const { join } = require('node:path')
const { app, Notification, shell } = require('electron')

if (process.send) {
  // A start of its own would be one without the local cloud.
  app.relaunch = () => {
    process.send('relaunch')
  }
  process.on('message', message => {
    if (message === 'quit') app.quit()
  })
  // The cloud has ended, and whoever takes its ports next could ask the app for its tokens.
  process.on('disconnect', () => app.quit())
  process.channel?.unref()
}

if (process.platform === 'win32') {
  // Windows shows notifications only of what is in the Start menu, and takes a moment to notice it there. Electron adds
  // itself at this call, once the app has set its id.
  app.once('browser-window-created', () => Notification.isSupported())
  // From there it would open an empty window.
  app.on('quit', () => {
    const link = join(app.getPath('appData'), 'Microsoft/Windows/Start Menu/Programs/Electron.lnk')
    try {
      if (shell.readShortcutLink(link).target === process.execPath) rmSync(link)
    } catch {
      // There is none.
    }
  })
}
