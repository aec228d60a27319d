import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { Cloud } from '#local/cloud/cloud.ts'
import { paths } from '#local/desktop/paths.ts'
import { safeStorage } from '#local/desktop/system.ts'
import type { AccountPrincipal } from '#main/account/identity.ts'
import { SecureAccountStorage } from '#main/account/storage.ts'
import type { LeaveResult } from '#shared/records/leave.ts'
import { type App, startApp } from './app.ts'

export const authOrigin = 'https://auth.example.com'

type Options = NonNullable<Parameters<typeof startApp>[0]>

/** Starts the app with a profile open. Its sign-in has expired, so nothing is downloaded or uploaded. */
export async function startSignedIn(options: Options & { userData: string }): Promise<App> {
  rememberAccount(options.userData)
  return startApp(options)
}

/** Prepares a data folder with an expired sign-in. */
export function rememberAccount(userData: string, userId = randomUUID()): string {
  remember(userData, { authOrigin, userId, email: 'mina@example.com', name: 'Mina' }, {})
  return userId
}

/** Prepares a data folder with a valid sign-in to this cloud. */
export function rememberSession(userData: string, cloud: Cloud, email: string) {
  const session = cloud.session(email)
  const principal = { authOrigin: cloud.config.url, userId: session.user.id, email }
  remember(userData, principal, { 'orvanel-auth': JSON.stringify(session) })
}

function remember(userData: string, principal: AccountPrincipal, sdk: Record<string, string>) {
  mkdirSync(userData, { recursive: true })
  const own = paths.userData
  paths.userData = userData
  try {
    const storage = new SecureAccountStorage(join(userData, 'account-session.bin'), safeStorage)
    storage.remember(principal, sdk)
  } finally {
    paths.userData = own
  }
}

/** Replaces a page's leave handler with one that gives this reply. */
export async function onLeave(page: Page, answer: LeaveResult = { ok: true }): Promise<void> {
  await page.locator('#root > *').first().waitFor({ state: 'attached' }) // otherwise the screen would replace the handler again
  await page.evaluate(answer => void orvanel.account.onPrepareLeave(() => answer), answer)
}
