import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { Cloud } from '#local/cloud/cloud.ts'
import { HANG_MS } from '#local/desktop/launch.ts'
import type { App } from './app.ts'

/** Signs in through the window and the browser. Afterwards the app has restarted with the account's data. */
export async function signIn(app: App, cloud: Cloud, email: string, name = ''): Promise<Page> {
  const window = await app.window()
  // Signing in starts a leave round, and a window that is still loading can't reply.
  await (await app.window('capture')).getByRole('alert').waitFor({ state: 'attached' })
  const begin = window.getByRole('button', { name: 'Google로 계속' })
  await begin.click()
  const opened = () => app.run(({ desktop }) => desktop.opened.at(-1) ?? '')
  await until(async () => {
    // On a busy machine, a window may still be loading: try again.
    if (await window.getByRole('alert').isVisible()) await begin.click()
    return (await opened()).startsWith(cloud.config.url)
  })
  await cloud.chooseAccount(await opened(), email, name)
  await app.relaunched()
  const main = await app.window()
  // Refused until the task states have first been downloaded.
  await until(() =>
    main.evaluate(() =>
      orvanel.taskStates.list().then(
        () => true,
        () => false,
      ),
    ),
  )
  return main
}

async function until(holds: () => Promise<boolean>): Promise<void> {
  for (const end = Date.now() + HANG_MS; !(await holds()); await pause(50)) {
    if (Date.now() > end) throw new Error('The sign-in has not gone through.')
  }
}
