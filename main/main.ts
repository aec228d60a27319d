import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { app, dialog } from 'electron'
import { isUiLanguage, setUiLocale } from '#shared/language/locale.ts'
import { deviceLanguage } from './device/settings.ts'
import { currentOs } from './openers/current-os.ts'

// The terminal that started the app may be closed before it. Logging then fails, which must not end the app.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

currentOs()
// Electron accepts only the absolute path of an existing folder.
const userData = resolve(process.env.ORVANEL_USER_DATA || join(app.getPath('appData'), 'orvanel'))
try {
  mkdirSync(userData, { recursive: true, mode: 0o700 })
} catch {
  // The launch fails below, since the lock file is in this folder.
}
app.setPath('userData', userData)

const language = deviceLanguage(join(userData, 'appearance.json'))
const asked = app.commandLine.getSwitchValue('lang')
const launchLanguage = isUiLanguage(asked) ? asked : language.get()
// The pages get their language from the same switch.
app.commandLine.removeSwitch('lang')
app.commandLine.appendSwitch('lang', launchLanguage)
setUiLocale(launchLanguage)

if (app.requestSingleInstanceLock()) {
  // Most of the app is loaded only now, while the first window's process starts; a second launch never loads
  // it. Not awaited here: Electron is ready only after this module has finished.
  Promise.all([import('./app/start.ts'), app.whenReady()])
    .then(([{ startApp }]) => startApp(language))
    .catch(error => {
      // If it kept running without a window, it would prevent every later launch.
      dialog.showErrorBox(app.getName(), String(error))
      app.exit(1)
    })
} else {
  app.quit()
}
