import type { ConsentChoices, Google } from '#local/google/google.ts'
import type { App } from './app.ts'

/** Runs `start`, waits for the consent page that it makes the app open, and answers it as the user. */
export async function consentAfter(
  app: App,
  google: Google,
  start: () => Promise<unknown>,
  choices?: ConsentChoices,
): Promise<void> {
  const before = await app.run(({ desktop }) => desktop.opened.length)
  await start()
  const address = await app.run(async ({ desktop }, before) => {
    while (desktop.opened.length === before) await new Promise(done => setTimeout(done, 20))
    return desktop.opened[before]!
  }, before)
  await google.consent(address, choices)
}
