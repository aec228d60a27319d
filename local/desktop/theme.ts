import { EventEmitter } from 'node:events'
import { headless } from './chromium.ts'
import { desktop } from './outside.ts'
import { BrowserWindow, windowEvents } from './window.ts'

type Source = 'system' | 'light' | 'dark'

/** The app's colour scheme, which every window's page follows immediately. */
export class NativeTheme extends EventEmitter {
  #source: Source = 'system'

  get themeSource(): Source {
    return this.#source
  }
  set themeSource(source: Source) {
    const before = this.shouldUseDarkColors
    this.#source = source
    this.changed(before)
  }
  get shouldUseDarkColors(): boolean {
    return this.#source === 'system' ? desktop.dark : this.#source === 'dark'
  }

  changed(before: boolean): void {
    for (const window of BrowserWindow.getAllWindows()) colour(window)
    if (this.shouldUseDarkColors !== before) this.emit('updated')
  }
}
export const nativeTheme = new NativeTheme()

windowEvents.on('created', colour)
desktop.on('dark', () =>
  nativeTheme.changed(nativeTheme.themeSource === 'system' ? !desktop.dark : nativeTheme.shouldUseDarkColors),
)

function colour(window: BrowserWindow): void {
  // Visible windows follow the real system by themselves.
  const system = headless ? (desktop.dark ? 'dark' : 'light') : null
  const { themeSource } = nativeTheme
  window.webContents.do(({ page }) =>
    page.emulateMedia({ colorScheme: themeSource === 'system' ? system : themeSource }),
  )
}
