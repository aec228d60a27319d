import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import { startCloud } from '#local/cloud/cloud.ts'
import { type App, startApp } from './app.ts'
import { rememberSession } from './signed-in.ts'
import { tempFolder } from './temp-folder.ts'

export const ME = 'haneul@example.com'

/** The timeout for a condition that depends on several processes, on a slow or busy machine. */
export const PATIENCE = { timeout: 90_000 }

/** An account in its own local cloud. `await using` stops the cloud and all devices of the account. */
export async function startAccount() {
  const { path: folder, remove } = tempFolder()
  const cloud = await startCloud({ folder: join(folder, 'cloud') })
  const apps: App[] = []

  /** The app on one more device, signed in. */
  async function app(): Promise<App> {
    const userData = join(folder, `device-${apps.length}`)
    rememberSession(userData, cloud, ME)
    const started = await startApp({ userData, env: cloud.environment })
    apps.push(started)
    return started
  }

  return {
    cloud,
    app,
    device: async () => synced(await app()),
    async [Symbol.asyncDispose]() {
      await Promise.all(apps.map(app => app.close()))
      await cloud.stop()
      remove()
    },
  }
}

/** The app's main window, once it is connected and has finished its first sync. */
export async function synced(app: App) {
  const page = await app.window()
  await vi.waitFor(async () => {
    expect(await status(page)).toMatchObject({ hasSynced: true, connected: true })
    await page.evaluate(() => orvanel.taskStates.list())
  }, PATIENCE)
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
    { ...PATIENCE, interval: 200 },
  )

const status = (page: Page) => page.evaluate(() => orvanel.sync.status())
