import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { app, dialog, type MenuItemConstructorOptions, Notification } from 'electron'
import { t } from '#shared/language/translate.ts'
import { translateError } from '#shared/language/translate-error.ts'
import type { LeaveResult } from '#shared/records/leave.ts'
import type { UpdateState } from '#shared/records/updates.ts'

const FIRST_CHECK_MS = 10_000
const CHECK_EVERY_MS = 6 * 60 * 60 * 1000

type AppUpdater = typeof import('electron-updater')['autoUpdater']

export interface UpdateLifecycle {
  /** Has every window save, so that the app can quit without asking again. */
  prepare(version: string): Promise<LeaveResult>
  /** Undoes `prepare`. */
  resume(): void
  /** Called when the menu item's label has changed: menus show a new label only after they are built again. */
  menuChanged(): void
}

export interface Updates {
  /** The menu item that checks for or installs updates, and shows the progress. */
  menu(): MenuItemConstructorOptions
  status(): UpdateState
  check(): Promise<void>
  install(): Promise<void>
}

/**
 * Keeps the installed app up to date: new releases are downloaded automatically, and the user decides when to
 * restart.
 */
export function createUpdater(
  lifecycle: UpdateLifecycle,
  onChanged: (state: UpdateState) => void,
  resumedSessionId?: string,
): Updates {
  const enabled = app.isPackaged && existsSync(join(process.resourcesPath, 'app-update.yml'))
  const version = app.getVersion()
  const lasting = { version, ...(resumedSessionId && { resumedSessionId }) }
  let state: UpdateState = { status: enabled ? 'idle' : 'disabled', ...lasting }
  let readyVersion: string | null = null
  let checking = false
  let installing = false
  let prompting = false
  let stopped = false
  let loading: Promise<AppUpdater> | undefined
  /** Kept in a variable: a notification that is garbage-collected gets no click event. */
  let notification: Notification | undefined

  const menu = {
    id: 'updates',
    label: t('updater.checkForUpdates'),
    enabled: true,
    click: () => void (readyVersion ? install() : check(true)),
  }

  function become(status: UpdateState['status'], more: Pick<UpdateState, 'nextVersion' | 'percent'> = {}) {
    if (stopped) return
    state = { status, ...lasting, ...more }
    onChanged({ ...state })
  }

  function label(text: string, open = true) {
    if (menu.label === text && menu.enabled === open) return
    Object.assign(menu, { label: text, enabled: open })
    if (!stopped) lifecycle.menuChanged()
  }

  const resetMenu = () =>
    label(readyVersion ? t('updater.installUpdateAndRestart') : t('updater.checkForUpdates'))

  async function notice(message: string, detail: string) {
    if (stopped) return
    const title = t('updater.orvanelUpdate')
    await dialog.showMessageBox({ type: 'info', title, message, detail: translateError(detail) })
  }

  async function check(manual = false): Promise<void> {
    if (stopped || checking || installing || readyVersion) return
    if (!enabled) {
      if (!manual) return
      const detail = t('updater.orvanelAvailableInDistributionBuilds', { getVersion: version })
      return notice(t('updater.automaticUpdatesAreUnavailableInThisBuild'), detail)
    }
    checking = true
    become('checking')
    label(t('updater.checkingForUpdates'), false)
    try {
      const found = await (await feed()).checkForUpdates()
      if (found?.isUpdateAvailable) {
        await found.downloadPromise
      } else if (found) {
        become('current')
        if (manual) await notice(t('updater.youAreUpToDate'), `${t('common.orvanel')} ${version}`)
      }
    } catch (error) {
      become('error')
      console.error('[orvanel] 업데이트 확인 또는 다운로드 실패:', error)
      if (manual) {
        const detail = t('updater.downloadOrFileVerificationFailedTryAgainLater')
        await notice(t('updater.couldNotCheckForUpdates'), detail)
      }
    } finally {
      checking = false
      resetMenu()
    }
    if (manual && readyVersion) await install()
  }

  async function install(): Promise<void> {
    if (!readyVersion || prompting || installing || stopped) return
    const next = readyVersion
    if (!(await confirmed(next))) return
    installing = true
    label(t('updater.installUpdateAndRestart'), false)
    try {
      const left = await lifecycle.prepare(next)
      if (!left.ok) {
        installing = false
        resetMenu()
        lifecycle.resume()
        return await notice(t('updater.cannotRestartYet'), left.reason)
      }
      become('installing', { nextVersion: next })
      label(t('updater.installingUpdate'), false)
      ;(await feed()).quitAndInstall(false, true)
    } catch (error) {
      fail(error)
    }
  }

  async function confirmed(next: string): Promise<boolean> {
    prompting = true
    try {
      const { response } = await dialog.showMessageBox({
        type: 'question',
        title: t('updater.orvanelUpdate'),
        message: t('updater.orvanelIsReady', { readyVersion: next }),
        detail: t('updater.theActiveSessionAndRecordingTargetContinueAfterRestart'),
        buttons: [t('common.restartAndUpdate'), t('updater.later')],
        defaultId: 0,
        cancelId: 1,
      })
      return response === 0 && !stopped
    } finally {
      prompting = false
    }
  }

  function fail(error: unknown) {
    console.error('[orvanel] 업데이트를 마치지 못했습니다:', error)
    if (installing) {
      installing = false
      lifecycle.resume()
      void notice(t('updater.couldNotInstallTheUpdate'), t('updater.youCanKeepUsingOrvanelTryAgain'))
    }
    readyVersion = null
    become('error')
    resetMenu()
  }

  function tellReady(next: string) {
    if (!Notification.isSupported()) return
    try {
      notification = new Notification({
        title: t('updater.aOrvanelUpdateIsReady'),
        body: t('updater.restartFromTheOrvanelMenuToApplyTheUpdate', { version: next }),
      })
      notification.on('click', () => void install())
      notification.show()
    } catch {
      // The menu item shows the same message.
    }
  }

  /** Imported only for the first check, so that a launch doesn't wait for it. */
  function feed(): Promise<AppUpdater> {
    loading ??= import('electron-updater').then(({ default: { autoUpdater } }) => listenTo(autoUpdater))
    return loading
  }

  function listenTo(autoUpdater: AppUpdater): AppUpdater {
    Object.assign(autoUpdater, {
      autoDownload: true,
      autoInstallOnAppQuit: false,
      autoRunAppAfterInstall: true,
      allowPrerelease: false,
      allowDowngrade: false,
    })
    autoUpdater.on('update-available', ({ version }) => {
      become('downloading', { nextVersion: version, percent: 0 })
      label(t('updater.downloadingUpdate'), false)
    })
    autoUpdater.on('download-progress', ({ percent }) => {
      if (!['checking', 'downloading'].includes(state.status) || !Number.isFinite(percent)) return
      const progress = Math.max(0, Math.min(100, Math.trunc(percent)))
      become('downloading', { nextVersion: state.nextVersion, percent: progress })
      label(t('updater.downloadingUpdate2', { progress }), false)
    })
    autoUpdater.on('update-downloaded', ({ version }) => {
      readyVersion = version
      become('ready', { nextVersion: version })
      resetMenu()
      tellReady(version)
    })
    autoUpdater.on('error', fail)
    return autoUpdater
  }

  const timers = enabled ? [setTimeout(check, FIRST_CHECK_MS), setInterval(check, CHECK_EVERY_MS)] : []
  app.once('will-quit', () => {
    stopped = true
    for (const timer of timers) clearTimeout(timer)
  })

  return { menu: () => ({ ...menu }), status: () => ({ ...state }), check: () => check(), install }
}
