import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { app, dialog } from 'electron'
import { isUiLanguage, setUiLocale } from '#shared/language/locale.ts'
import { deviceLanguage } from './device/settings.ts'
import { currentOs } from './openers/current-os.ts'

currentOs()
// Electron takes only the absolute path of a folder that is there.
const userData = resolve(process.env.ORVANEL_USER_DATA || join(app.getPath('appData'), 'orvanel'))
try {
  mkdirSync(userData, { recursive: true, mode: 0o700 })
} catch {
  // The launch ends below: the lock lies in this folder.
}
app.setPath('userData', userData)

const language = deviceLanguage(join(userData, 'appearance.json'))
const asked = app.commandLine.getSwitchValue('lang')
const launchLanguage = isUiLanguage(asked) ? asked : language.get()
// The pages take their language from the same switch.
app.commandLine.removeSwitch('lang')
app.commandLine.appendSwitch('lang', launchLanguage)
setUiLocale(launchLanguage)

if (app.requestSingleInstanceLock()) {
  // The greater part of the app loads only now, while the first window's process comes up; a second launch does without.
  // Never awaited here: Electron gets ready only once this module has run to its end.
  Promise.all([import('./app/start.ts'), app.whenReady()])
    .then(([{ startApp }]) => startApp(language))
    .catch(error => {
      // Left running without a window, it would turn every later launch away.
      dialog.showErrorBox(app.getName(), String(error))
      app.exit(1)
    })
} else {
  app.quit()
}
