import { BrowserWindow, nativeTheme, type Rectangle } from 'electron'
import { ground } from '#main/windows/app-windows.ts'
import { uiLocale } from '#shared/language/locale.ts'
import { t } from '#shared/language/translate.ts'

/** Replaces the main window until the app restarts: a static page without access to the app. */
export function showRestartNotice(bounds: Partial<Rectangle> = { width: 800, height: 600 }): void {
  const window = new BrowserWindow({
    ...bounds,
    backgroundColor: ground(),
    webPreferences: { sandbox: true, contextIsolation: true },
  })
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  window.webContents.on('will-navigate', event => event.preventDefault())
  window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(page())}`).catch(() => {})
}

function page(): string {
  const ink = nativeTheme.shouldUseDarkColors ? '#F2EEE6' : '#2B2722'
  return `<!doctype html>
<html lang="${uiLocale()}">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${t('common.orvanel')}</title>
<style>
  body { margin: 20vh auto; max-width: 30rem; padding: 0 2rem; font: 15px/1.6 system-ui; word-break: keep-all; color: ${ink}; background: ${ground()} }
  h1 { font-size: 1.3rem }
</style>
<h1>${t('index.restartingOrvanel')}</h1>
<p role="status">${t('index.yourAccountChangeWasSavedIfThisWindowStays')}</p>
</html>`
}
