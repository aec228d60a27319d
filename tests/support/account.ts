import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import { calendarServer } from '#local/calendar-server/calendar-server.ts'
import { startCloud } from '#local/cloud/cloud.ts'
import { HANG_MS } from '#local/desktop/launch.ts'
import { type Google, startGoogle } from '#local/google/google.ts'
import { type App, startApp } from './app.ts'
import { type CalendarRoute, connectCalendar } from './calendar.ts'
import { rememberSession } from './signed-in.ts'
import { tempFolder } from './temp-folder.ts'

export const ME = 'haneul@example.com'

/** An account in its own local cloud. `await using` stops the cloud and all devices of the account. */
export async function startAccount({ google }: { google?: Google } = {}) {
  const { path: folder, remove } = tempFolder()
  const options = { folder: join(folder, 'cloud'), calendar: google && calendarServer(google) }
  let cloud = await startCloud(options)
  const apps: App[] = []

  /** Starts the app on another device, signed in. */
  async function app(): Promise<App> {
    const userData = join(folder, `device-${apps.length}`)
    rememberSession(userData, cloud, ME)
    const started = await startApp({ userData, env: { ...cloud.environment, ...google?.environment } })
    apps.push(started)
    return started
  }

  return {
    get cloud() {
      return cloud
    },
    async restartCloud() {
      await cloud.stop()
      cloud = await startCloud({ ...options, identity: cloud.identity })
    },
    app,
    device: async () => synced(await app()),
    async [Symbol.asyncDispose]() {
      await Promise.all(apps.map(app => app.close()))
      await cloud.stop()
      remove()
    },
  }
}

/**
 * A device with a connected calendar, including the user's events. `me` is its Google account; `await using`
 * stops everything.
 */
export async function startWithCalendar(route: CalendarRoute) {
  await using started = new AsyncDisposableStack()
  const google = started.use(await startGoogle())
  const account = started.use(await startAccount({ google }))
  const device = await account.device()
  await connectCalendar(device.app, google, route)
  const running = started.move()
  return {
    ...device,
    account,
    google,
    me: google.account(),
    [Symbol.asyncDispose]: () => running.disposeAsync(),
  }
}

/** The app's main window, once it is connected and has finished its first sync. */
export async function synced(app: App) {
  const page = await app.window()
  await vi.waitFor(
    async () => {
      expect(await status(page)).toMatchObject({ hasSynced: true, connected: true })
      await page.evaluate(() => orvanel.taskStates.list())
    },
    { timeout: HANG_MS },
  )
  return { app, page, uploaded: () => uploaded(page) }
}

/** Waits until no uploads are pending, and returns the sync status. */
const uploaded = (page: Page) =>
  vi.waitFor(
    async () => {
      const now = await status(page)
      // Retry at once: the app would wait five seconds after each failed upload.
      if (now.lastError && now.pendingUploads && !now.uploading)
        await page.evaluate(() => orvanel.sync.kick())
      expect(now).toMatchObject({ pendingUploads: 0, uploading: false })
      return now
    },
    { timeout: HANG_MS, interval: 200 },
  )

const status = (page: Page) => page.evaluate(() => orvanel.sync.status())
