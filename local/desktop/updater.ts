// The stand-in for the module "electron-updater": the feed offers the release in `desktop.release`.
import { EventEmitter } from 'node:events'
import { app } from './app.ts'
import { desktop } from './outside.ts'

export interface UpdateInfo {
  version: string
}
export interface UpdateCheckResult {
  isUpdateAvailable: boolean
  updateInfo: UpdateInfo
  downloadPromise?: Promise<string[]> | null
}

class AppUpdater extends EventEmitter {
  autoDownload = true
  autoInstallOnAppQuit = true
  autoRunAppAfterInstall = true
  allowPrerelease = false
  allowDowngrade = false
  logger: unknown = null
  #downloaded = ''

  async checkForUpdates(): Promise<UpdateCheckResult | null> {
    this.emit('checking-for-update')
    const { release } = desktop
    const updateInfo = { version: release?.version ?? app.getVersion() }
    if (!release || release.version === app.getVersion()) {
      this.emit('update-not-available', updateInfo)
      return { isUpdateAvailable: false, updateInfo }
    }
    this.emit('update-available', updateInfo)
    const downloadPromise = this.autoDownload ? this.downloadUpdate() : null
    return { isUpdateAvailable: true, updateInfo, downloadPromise }
  }

  async downloadUpdate(): Promise<string[]> {
    const { version = '', failure } = desktop.release ?? {}
    for (const percent of [0, 49.5, 99.7]) {
      this.emit('download-progress', { percent })
      await new Promise(done => setTimeout(done, 20))
    }
    if (failure) {
      const error = new Error(failure)
      this.emit('error', error, failure)
      throw error
    }
    this.#downloaded = version
    this.emit('update-downloaded', { version, downloadedFile: '' })
    return []
  }

  /** The next start runs as the new version. */
  quitAndInstall(_isSilent = false, _isForceRunAfter = false): void {
    process.env.DESKTOP_VERSION = this.#downloaded
    app.relaunch()
    setImmediate(() => {
      app.emit('before-quit-for-update')
      app.quit()
    })
  }
}

export const autoUpdater = new AppUpdater()
export default { autoUpdater }
