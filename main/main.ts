import { join } from 'node:path'
import { app } from 'electron'
import { isUiLanguage, setUiLocale } from '#shared/language/locale.ts'
import { deviceLanguage } from './device/settings.ts'
import { currentOs } from './openers/current-os.ts'

currentOs()
app.setPath('userData', process.env.ORVANEL_USER_DATA ?? join(app.getPath('appData'), 'orvanel'))

const language = deviceLanguage(join(app.getPath('userData'), 'appearance.json'))
const asked = app.commandLine.getSwitchValue('lang')
const launchLanguage = isUiLanguage(asked) ? asked : language.get()
// The pages take their language from the same switch.
app.commandLine.removeSwitch('lang')
app.commandLine.appendSwitch('lang', launchLanguage)
setUiLocale(launchLanguage)

if (app.requestSingleInstanceLock()) {
  // The greater part of the app loads only now, while the first window's process comes up; a second launch does without.
  const loaded = import('./app/start.ts')
  app.whenReady().then(async () => (await loaded).startApp(language))
} else {
  app.quit()
}
