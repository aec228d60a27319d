import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import { startCloud } from '#local/cloud/cloud.ts'
import { type App, startApp } from './app.ts'
import { rememberSession } from './signed-in.ts'
import { tempFolder } from './temp-folder.ts'

export const ME = 'haneul@example.com'

/** For what has to pass through several processes, on a machine that may be slow and busy. */
export const PATIENCE = { timeout: 90_000 }

/** An account in a cloud of its own. `await using` ends the cloud and every device of the account. */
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

/** The app's main window, once it is connected and has what it needs to work. */
export async function synced(app: App) {
  const page = await app.window()
  await vi.waitFor(async () => {
    expect(await status(page)).toMatchObject({ hasSynced: true, connected: true })
    await page.evaluate(() => orvanel.taskStates.list())
  }, PATIENCE)
  return { app, page, uploaded: () => uploaded(page) }
}

/** Waits until nothing is left to send, and answers the status. */
const uploaded = (page: Page) =>
  vi.waitFor(
    async () => {
      const now = await status(page)
      // Left alone, the app waits five seconds after every upload that fails.
      if (now.lastError && now.pendingUploads && !now.uploading)
        await page.evaluate(() => orvanel.sync.kick())
      expect(now).toMatchObject({ pendingUploads: 0, uploading: false })
      return now
    },
    { ...PATIENCE, interval: 200 },
  )

const status = (page: Page) => page.evaluate(() => orvanel.sync.status())
